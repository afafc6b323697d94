/**
 * Whether the page may draw a picture that somebody else has made. One that is a program for drawing (SVG) can keep the
 * page busy for ever with a few lines.
 */
export const isDrawnPicture = (mediaType: string | undefined): boolean =>
  /^image\/(?:avif|bmp|gif|jpeg|png|webp)$/i.test(mediaType ?? '')
