/** Signs that turn the text around them round, or are not drawn at all. */
const UNSEEN = /[\p{Default_Ignorable_Code_Point}\p{Bidi_Control}\p{Cc}\u2028\u2029\u2800\ufff9-\ufffc]/u

/** Where some of them belong: they end lines, choose the look of an emoji or join its parts, and shape letters. */
const IN_PLACE = [
  /[\t\n]|\r(?=\n|$)/,
  /(?<=\p{Extended_Pictographic})[\ufe0e\ufe0f]|\ufe0f(?=\u20e3)/u,
  /(?<=\p{Extended_Pictographic}[\ufe0f\p{Emoji_Modifier}]?)\u200d(?=\p{Extended_Pictographic})/u,
  // Arabic and its neighbours, and the scripts of India.
  /(?<=[\u{620}-\u{6ff}\u{904}-\u{dff}])[\u200c\u200d](?=[\u{620}-\u{6ff}\u{904}-\u{dff}])/u,
]

const OUT_OF_PLACE = new RegExp(`(?!${IN_PLACE.map(({ source }) => source).join('|')})${UNSEEN.source}`, 'gu')

/**
 * A text as it is, not as it looks: "touch a #\u202e" holds the sign ‹U+202E›. For texts of agents, pages and other
 * strangers that the operator reads before he says yes.
 */
export const writtenOut = (text: string): string =>
  text.replace(
    OUT_OF_PLACE,
    (sign) => `‹U+${sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}›`,
  )
