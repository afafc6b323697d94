/**
 * Why a canvas was not written. These words stand in the main process's message, for people and programs alike; the
 * page tells by them what to do. The first that fits counts: a failed rescue names the conflict that it began with.
 */
export const REFUSALS = {
  remote: "A Remote can't edit the canvas — author on the Ruvoded Center.",
  invalid: 'cannot write canvas',
  'no database': 'nothing is saved until',
  damaged: 'is damaged; restore it first',
  'name taken': 'already exists',
  conflict: 'revision conflict; reload before saving',
} as const

type Refusal = keyof typeof REFUSALS

export const refusalIn = (message: string): Refusal | undefined =>
  (Object.keys(REFUSALS) as Refusal[]).find((refusal) => message.includes(REFUSALS[refusal]))
