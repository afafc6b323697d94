/** Turn the text around them round, or are not drawn at all. What joins the parts of an emoji is none of them. */
const UNSEEN =
  /(?!(?<=\p{Extended_Pictographic}[\ufe0f\p{Emoji_Modifier}]?)\u200d(?=\p{Extended_Pictographic}))(?![\ufe0e\ufe0f])[\p{Default_Ignorable_Code_Point}\p{Bidi_Control}\p{Cc}\u2028\u2029\u2800](?<![\t\n])/gu

/**
 * A text as it is, not as it looks: "touch a #\u202e" holds the sign ‹U+202E›. For texts of agents, pages and other
 * strangers that the operator reads before he says yes.
 */
export const writtenOut = (text: string): string =>
  text.replace(UNSEEN, (sign) => `‹U+${sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}›`)
