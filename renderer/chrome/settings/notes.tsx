import type { ReactNode } from 'react'
import css from './notes.module.css'

export const Note = ({ children }: { children: ReactNode }) => <p className={css.note}>{children}</p>

/** Under settings that only a later version will act on. */
export const Unused = () => <Note>This is stored, but has no effect yet.</Note>

export interface SectionNotice {
  readonly kind: 'error' | 'success' | 'status'
  readonly message: string
}

/** What became of the last thing that was asked for. */
export function Notice({ notice }: { notice: SectionNotice | undefined }) {
  return (
    <p
      key={notice?.kind}
      role={notice?.kind === 'error' ? 'alert' : 'status'}
      className={css.notice}
      data-kind={notice?.kind}
    >
      {notice?.message}
    </p>
  )
}
