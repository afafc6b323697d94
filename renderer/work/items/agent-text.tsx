import { useMemo, useState } from 'react'
import { writtenOut } from '../../../shared/written-out.ts'
import { partAfter } from '../../cards/text-part.ts'
import { Button } from '../../ui/button.tsx'
import css from './agent-text.module.css'

/** What somebody else has written, as it is. Of a text that would hold up the page a part shows at first. */
export function AgentText({ children: text }: { children: string }) {
  const firstEnd = useMemo(() => partAfter(text, 0).to, [text])
  const [askedEnd, setAskedEnd] = useState(0)
  const end = Math.max(firstEnd, askedEnd)
  return (
    <>
      <span className={css.text}>{writtenOut(text.slice(0, end))}</span>
      {end < text.length && (
        <Button size="xs" className={css.more} onClick={() => setAskedEnd(partAfter(text, end).to)}>
          Show more of it
        </Button>
      )}
    </>
  )
}
