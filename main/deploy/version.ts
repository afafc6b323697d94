const VERSION = /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)$/

/** Of a release: three numbers. */
export const isVersion = (text: string): boolean => VERSION.test(text)
