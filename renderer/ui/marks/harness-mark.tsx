/*
 * Draws the square tile that stands for an agent tool. The name is resolved once by markTileFor,
 * and the component turns the answer into one of three contents: the glyph's paths, the first
 * letter of the display name, or a prompt sign when there is no name. The tile is hidden from
 * screen readers, title included.
 */
import { withAlpha } from '../palette.ts'
import { marks, markTileFor } from './harness-marks.ts'
import type { Marks } from './harness-marks.ts'
import css from './harness-mark.module.css'

interface HarnessMarkProps {
  /** A harness id, an agent's or a provider's name. */
  agent?: string
  size: number
  focused?: boolean
  /** `false`: no title at all. */
  title?: string | false
  /**
   * Takes the place of the built-in lookups for glyph, name and hue.
   */
  service?: Marks
}

export function HarnessMark({ agent, size, focused = false, title, service = marks }: HarnessMarkProps) {
  const tile = markTileFor(agent, service)
  // Measures scale from a tile of 28: a size of 56 gives a mark of 30, a corner radius of 16 and a
  // letter of 22.
  const inner = Math.round((size * 15) / 28)
  const ownTitle = tile.displayName + (focused ? ' · focused in herdr' : '')
  return (
    <span
      aria-hidden="true"
      title={title === false ? undefined : (title ?? ownTitle)}
      className={css.tile}
      style={{
        width: size,
        height: size,
        borderRadius: Math.round((size * 8) / 28),
        background: withAlpha(tile.hue, tile.known ? 0.14 : 0.1),
        borderColor: withAlpha(tile.hue, focused ? 0.6 : 0.28),
        color: tile.hue,
        fontSize: Math.round((size * 11) / 28),
      }}
    >
      {tile.glyph ? (
        <svg width={inner} height={inner} viewBox={tile.viewBox} fill="currentColor">
          {tile.paths.map((d) => (
            <path key={d} d={d} fillRule={tile.fillRule} clipRule={tile.fillRule} />
          ))}
        </svg>
      ) : tile.known ? (
        [...tile.displayName][0]?.toUpperCase()
      ) : (
        <svg width={inner} height={inner} viewBox="0 0 24 24" className={css.prompt}>
          <path d="M6 6l6 6-6 6" />
          <path d="M13 18h6" />
        </svg>
      )}
    </span>
  )
}
