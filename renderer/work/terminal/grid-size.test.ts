/*
 * Checks how measureHost turns a box in pixels into columns and rows, with plain objects for the
 * host and the widget, so no layout is needed.
 */
import type { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { measureHost } from './grid-size.ts'

const widget = (width?: number, height?: number) =>
  ({ _core: { _renderService: { dimensions: { css: { cell: { width, height } } } } } }) as unknown as Terminal

// Padding goes off first: (1000 - 16) / 10 gives 98 columns, (500 - 12) / 20 gives 24 rows. Cells
// of 0 fall back to the font's size.
test.each([
  { box: [1000, 500], cell: [0, 0], grid: { cols: 126, rows: 31 } },
  { box: [1000, 500], cell: [10, 20], grid: { cols: 98, rows: 24 } },
  { box: [40, 40], cell: [0, 0], grid: { cols: 20, rows: 5 } },
  { box: [9000, 9000], cell: [10, 20], grid: { cols: 300, rows: 120 } },
  { box: [39, 800], cell: [10, 20], grid: undefined },
  { box: [800, 0], cell: [10, 20], grid: undefined },
])('$box.0 by $box.1 px with cells of $cell.0 by $cell.1', ({ box: [width, height], cell, grid }) => {
  const host = { getBoundingClientRect: () => ({ width, height }) } as HTMLElement
  const size = measureHost(host, widget(...cell))
  expect(size && { cols: size.cols, rows: size.rows }).toEqual(grid)
})
