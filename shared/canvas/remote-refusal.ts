/** What a Remote answers to everybody who wants to change a canvas. */
export const REMOTE_REFUSAL = "A Remote can't edit the canvas — author on the Ruvoded Center."
