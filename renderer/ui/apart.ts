/** Letters of such scripts, and the signs that turn round whatever follows them. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\u200f\u202a-\u202e\u2066-\u2068\ufb1d-\ufefc]/

/** A name in a sentence. One that is read from right to left would turn round what stands beside it. */
export const apart = (name: string): string => (RIGHT_TO_LEFT.test(name) ? `\u2068${name}\u2069` : name)
