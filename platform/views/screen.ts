/**
 * Device pixels for one CSS pixel on the screen that shows the windows. A browser without a window knows no screen, and
 * makes its pictures as fine as it was told at its start.
 */
export const screen = { scale: 1 }
