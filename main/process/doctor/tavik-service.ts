/*
 * Describes the station from the installation and the environment, looks for the files it needs,
 * and runs the pack compiler as a dry run. All three effects begin with `stationInfoOf` and
 * compute it anew on each run, so a later change of TAVIK_ROOT or of the files is seen without a
 * new layer. Missing files and a failed exit code are ordinary results; only something thrown
 * during the compile becomes a `TavikError`.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Context, Data, Effect, Layer } from 'effect'
import type { Application } from '../../../platform/index.ts'
import type { DoctorResult, StationInfo } from '../../../shared/ipc/records/application.ts'
import { runProcess } from '../run-process.ts'
import { resolvedSpawnEnv } from '../spawn-environment.ts'

const COMPILE_TIMEOUT_MS = 12_000
/**
 * Counted from the end of stdout, so the last output is what stays when there is more.
 */
const KEPT_OUTPUT_CHARS = 1200

type Installation = Pick<
  Application,
  'appPath' | 'homePath' | 'isPackaged' | 'resourcesPath' | 'userDataPath' | 'version'
>

export class TavikError extends Data.TaggedError('TavikError')<{ readonly message: string }> {}

/** This station's own description, and the pack compiler that turns its plugin into files of an agent. */
export class TavikService extends Context.Service<
  TavikService,
  {
    readonly stationInfo: Effect.Effect<StationInfo>
    readonly doctor: Effect.Effect<DoctorResult>
    readonly dryRunCodexCompile: Effect.Effect<DoctorResult, TavikError>
  }
>()('@framlet/TavikService') {
  static readonly layerOf = (installation: Installation) =>
    Layer.succeed(TavikService)({
      stationInfo: Effect.sync(() => stationInfoOf(installation)),
      doctor: Effect.sync(() => checkFiles(stationInfoOf(installation))),
      dryRunCodexCompile: Effect.tryPromise({
        try: () => dryRunCompile(stationInfoOf(installation)),
        catch: (cause) => new TavikError({ message: (cause as Error).message }),
      }),
    })
}

/**
 * The station lies in `resourcesPath` only when the application is packaged and that path is not
 * empty; otherwise it lies in `appPath`. Unpackaged with `appPath` '/app', the plugin path is
 * '/app/station'. A TAVIK_ROOT that is set but empty counts as unset, since `||` picks the
 * fallback below the home folder.
 */
function stationInfoOf(installation: Installation): StationInfo {
  const { appPath, homePath, isPackaged, resourcesPath, userDataPath, version } = installation
  return {
    name: 'framlet',
    version,
    userDataPath,
    stationPluginPath: join((isPackaged && resourcesPath) || appPath, 'station'),
    tavikRoot: process.env.TAVIK_ROOT || join(homePath, 'tavik'),
  }
}

/**
 * Tests only that both files exist and does not read them. One missing file is enough for
 * 'warning'; the metadata then shows where both were looked for.
 */
function checkFiles({ tavikRoot, stationPluginPath }: StationInfo): DoctorResult {
  const found =
    existsSync(join(tavikRoot, 'package.json')) && existsSync(join(stationPluginPath, 'plugin.json'))
  return {
    id: 'tavik',
    label: 'Tavik',
    status: found ? 'ok' : 'warning',
    detail: found
      ? 'local Tavik package and station plugin manifest found'
      : 'Tavik root or station plugin manifest is missing',
    metadata: { tavikRoot, stationPluginPath },
  }
}

async function dryRunCompile(station: StationInfo): Promise<DoctorResult> {
  const { tavikRoot, stationPluginPath, userDataPath } = station
  const compiledProjectPath = join(userDataPath, 'compiled')
  // The value is not used: the line makes the start of the compiler wait until this has settled,
  // and a rejection ends the dry run here.
  await resolvedSpawnEnv()
  const target = ['--harness', 'codex-cli', '--scope', 'project', '--project', compiledProjectPath]
  const { code, stdout, stderr } = await runProcess(
    'bun',
    [join(tavikRoot, 'src', 'cli.ts'), 'install', stationPluginPath, ...target, '--dry-run', '--no-validate'],
    { cwd: tavikRoot, timeoutMs: COMPILE_TIMEOUT_MS },
  )
  // Any other code is an error, told by stderr. If stderr is blank, the code has to do: 'tavik
  // exited with code 2'.
  const ok = code === 0
  return {
    id: 'tavik-compile',
    label: 'Tavik Compile',
    status: ok ? 'ok' : 'error',
    detail: ok ? 'codex-cli dry-run compile completed' : stderr.trim() || `tavik exited with code ${code}`,
    metadata: { compiledProjectPath, stdout: stdout.slice(-KEPT_OUTPUT_CHARS) },
  }
}
