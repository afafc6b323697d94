import { StatusDot } from '../../ui/captions.tsx'
import css from './thread.module.css'

export interface ThreadEntry {
  readonly id: string
  readonly tone: 'amber' | 'cyan' | 'green'
  readonly name: string
  readonly text: string
}

/** What was said about an item, oldest first. */
export function Thread({ entries }: { entries: readonly ThreadEntry[] }) {
  return (
    <ol className={css.thread}>
      {entries.map(({ id, tone, name, text }) => (
        <li key={id}>
          <StatusDot tone={tone} />
          <strong>{name}</strong>
          <p>{text || 'Attached structured context.'}</p>
        </li>
      ))}
    </ol>
  )
}
