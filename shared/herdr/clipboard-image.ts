/** The largest picture that can be pasted into a pane. */
export const ORLEND_CLIPBOARD_IMAGE_MAX_BYTES = 16 * 1024 * 1024

const EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp']

/** Nothing when such a picture is not taken. */
export function normalizeImageExtension(extension: string): string | undefined {
  const plain = extension.trim().replace(/^\./, '').toLowerCase()
  if (!EXTENSIONS.includes(plain)) return undefined
  return plain === 'jpeg' ? 'jpg' : plain
}
