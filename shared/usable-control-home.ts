const MAX_LENGTH = 4096

/** The folder that somebody names in a variable; nothing when it leads nowhere for certain. */
export function usableControlHome(value: string | undefined): string | undefined {
  const path = value?.trim()
  const isUsable = path?.startsWith('/') && path.length <= MAX_LENGTH && !/[\u0000-\u001f\u007f]/.test(path)
  return isUsable ? path : undefined
}
