/*
 * Runs the doctor on a press of the button and lists what it found, the worst first. The report
 * goes through findingsIn, which translates and sorts the rows, and the number of rows that are
 * not ok goes to summaryOf for the notice above the list. A check that fails changes only the
 * notice, so the findings of an earlier one stay on the page.
 */
import { useState } from 'react'
import type { DoctorReport } from '../../../../shared/ipc/records/application.ts'
import { messageOf } from '../../../../shared/message-of.ts'
import { getFolderApi } from '../../../app/bridge.ts'
import { Button } from '../../../ui/button.tsx'
import { StatusDot } from '../../../ui/captions.tsx'
import { FieldRow } from '../field-row.tsx'
import { Notice } from '../notes.tsx'
import type { SectionNotice } from '../notes.tsx'
import { findingOf } from './findings.ts'
import css from './machine-check.module.css'

const TONES = { ok: 'green', warning: 'amber', error: 'crimson' } as const
/**
 * The place in this list is the sort key: "error" is 0 and "ok" is 2.
 */
const WORST_FIRST = ['error', 'warning', 'ok']

/** Tries everything that the application stands on, and says what is wrong and what helps. */
export function MachineCheck() {
  const [findings, setFindings] = useState<ReturnType<typeof findingsIn>>([])
  const [notice, setNotice] = useState<SectionNotice>()
  const [busy, setBusy] = useState(false)
  const check = async () => {
    // The button is only marked as disabled for assistive technology and still takes presses, so a
    // second check has to be turned away here.
    if (busy) return
    setBusy(true)
    try {
      const report = await getFolderApi()?.doctor?.()
      // Covers a missing bridge, a missing method and an empty answer alike; the catch below turns
      // it into the notice.
      if (!report) throw new Error('The application bridge is not available.')
      const found = findingsIn(report)
      setFindings(found)
      setNotice(summaryOf(found.filter(({ status }) => status !== 'ok').length))
    } catch (error) {
      setNotice({ kind: 'error', message: messageOf(error) })
    }
    // Reached after success and after failure, since the catch does not throw on.
    setBusy(false)
  }
  return (
    <>
      <FieldRow label="Check this machine" hint="Whether everything works that agents need">
        {/* It keeps the keyboard while it waits. */}
        <Button aria-label="Check this machine" aria-disabled={busy} onClick={() => void check()}>
          {busy ? 'Checking…' : 'Check this machine'}
        </Button>
      </FieldRow>
      <Notice notice={notice} />
      {findings.length > 0 && (
        <ul aria-label="What was found" className={css.findings}>
          {findings.map(({ name, status, reason, advice, detail }) => (
            <li key={name} title={detail}>
              <StatusDot tone={TONES[status]} />
              <b>{name}</b>
              <span>
                {reason || 'works'}
                {advice && <small>{advice}</small>}
              </span>
            </li>
          ))}
        </ul>
      )}
    </>
  )
}

/**
 * Keeps the raw detail beside the translation, for the tooltip of the row. The sort is stable, so
 * rows of equal status stay in the order of the report.
 */
const findingsIn = ({ services }: DoctorReport) =>
  services
    .map((row) => ({ ...findingOf(row), detail: row.detail }))
    .toSorted((a, b) => WORST_FIRST.indexOf(a.status) - WORST_FIRST.indexOf(b.status))

function summaryOf(troubles: number): SectionNotice {
  if (troubles === 0) return { kind: 'success', message: 'Everything works.' }
  return {
    kind: 'status',
    message: troubles === 1 ? 'One thing to look at.' : `${troubles} things to look at.`,
  }
}
