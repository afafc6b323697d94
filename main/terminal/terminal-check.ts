import { existsSync } from 'node:fs'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import { probeNativeTerminalReadiness } from '../process/index.ts'
import { termControlSocketPath } from './control-protocol.ts'

/** For the doctor report: whether programs start in terminals here, and whether other machines reach these. */
export async function assessNativeTerminalDoctor(
  running: number,
  controlHome: string,
  probe = probeNativeTerminalReadiness,
): Promise<DoctorResult> {
  const row = (status: DoctorResult['status'], detail: string) => ({
    id: 'terminal',
    label: 'Native terminal',
    status,
    detail,
  })
  const fault = await probe()
  if (fault) return row('error', `native PTY load/spawn failed (${fault.code}): ${fault.detail}`)
  if (existsSync(termControlSocketPath(controlHome))) {
    return row('ok', `native PTY load/spawn + control UDS ready (${running} running)`)
  }
  return row(
    'warning',
    `native PTY load/spawn passed (${running} running) but control socket is missing — remote attach unavailable until term plane starts`,
  )
}
