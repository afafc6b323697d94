/*
 * Offers two checks of the Codex command-line tool as effects. `doctor` runs `codex --version` and
 * reports a tool that is missing, slow or failing as a warning, while `probeAppServer` performs
 * the handshake and fails with a CodexError. The layer holds the probe in progress, so callers
 * share it only if they share the built service.
 */
import { Context, Data, Effect, Layer } from 'effect'
import type { DoctorResult } from '../../../shared/ipc/records/application.ts'
import { runProcess } from '../run-process.ts'
import { resolvedSpawnEnv } from '../spawn-environment.ts'
import { runAppServerInitializeProbe } from './codex-app-server-probe.ts'

const VERSION_TIMEOUT_MS = 3000

export class CodexError extends Data.TaggedError('CodexError')<{ readonly message: string }> {}

/** Whether the Codex command-line tool is there and speaks our protocol. */
export class CodexService extends Context.Service<
  CodexService,
  {
    readonly doctor: Effect.Effect<DoctorResult>
    readonly probeAppServer: Effect.Effect<DoctorResult, CodexError>
  }
>()('@framlet/CodexService') {
  static readonly layer = Layer.sync(CodexService)(() => {
    let probing: Promise<string> | undefined
    const probe = () =>
      (probing ??= runAppServerInitializeProbe().finally(() => {
        probing = undefined
      }))
    return {
      doctor: Effect.promise(checkVersion),
      probeAppServer: Effect.tryPromise({
        try: probe,
        catch: (cause) => new CodexError({ message: (cause as Error).message }),
      }).pipe(
        Effect.map((result) => ({
          id: 'codex-app-server',
          label: 'Codex App Server',
          status: 'ok',
          detail: 'initialize handshake completed',
          metadata: { protocol: 'JSONL over stdio', result },
        })),
      ),
    }
  })
}

async function checkVersion(): Promise<DoctorResult> {
  const answer = (status: DoctorResult['status'], detail: string) => ({
    id: 'codex',
    label: 'Codex CLI',
    status,
    detail,
  })
  // The value is not used: the lookup only has to be over before the tool starts.
  await resolvedSpawnEnv()
  try {
    const { code, stdout, stderr } = await runProcess('codex', ['--version'], {
      timeoutMs: VERSION_TIMEOUT_MS,
    })
    if (code === 0) return answer('ok', stdout.trim() || 'codex is available')
    return answer('warning', stderr.trim() || `codex exited with code ${code}`)
  } catch (error) {
    return answer('warning', (error as Error).message)
  }
}
