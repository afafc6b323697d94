/*
 * Turns a downloaded ZIP into an unpacked application that may be run. The ZIP is expanded with
 * ditto, the folder is searched for a bundle, and the path found goes on to admission, which
 * checks shape, signature and Info.plist in that order. Admission is exported as well, so a bundle
 * that is already unpacked can be checked again without its ZIP. A failure of either step reaches
 * the caller as an UpdateError with the code readiness-failed.
 */
import { accessSync, constants, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { BUNDLE_LABEL, BUNDLE_NAME, PRODUCT_NAME } from '../base/product.ts'
import { runProcess } from '../process/index.ts'
import { look } from '../state/index.ts'
import { UpdateError } from './update-error.ts'

const TOOL_TIMEOUT_MS = 30_000
const MAX_REASON = 1000

export interface MacTools {
  /** Where ditto, codesign and plutil are. */
  readonly folder: string
  /** Who must have signed a new version, in the language of codesign. */
  readonly requirement: string
}

export interface StagedApp {
  readonly appPath: string
  readonly executablePath: string
}

/** Unpacks a download and answers the application in it, if it is one of ours, and the announced version of it. */
export async function expandMacUpdateZip(
  zip: string,
  folder: string,
  tools: MacTools,
  version?: string,
): Promise<StagedApp> {
  let appPath: string | undefined
  try {
    if (!look(zip)?.isFile()) throw new Error('update ZIP is not a regular file')
    const { code, stderr } = await runTool(tools, 'ditto', ['-x', '-k', zip, folder])
    if (code !== 0) throw new Error(`ditto extract failed (exit ${code}): ${stderr.trim() || 'no stderr'}`)
    appPath = findBundle(folder)
    if (appPath === undefined) throw new Error('staged update ZIP does not contain a .app bundle')
  } catch (error) {
    throw new UpdateError('readiness-failed', `failed to expand update ZIP: ${(error as Error).message}`)
  }
  // Outside the try above, since admission wraps its own errors; inside, its message would get a
  // second prefix.
  await admitStagedMacApp(appPath, tools, version)
  return { appPath, executablePath: join(appPath, 'Contents', 'MacOS', PRODUCT_NAME) }
}

/** Links are not followed. */
function findBundle(folder: string): string | undefined {
  const folders = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory())
  // This level is searched before any folder in it, so the outermost bundle wins and applications
  // nested inside it are not reached.
  const bundle = folders.find(({ name }) => name.endsWith('.app'))
  if (bundle) return join(folder, bundle.name)
  for (const { name } of folders) {
    const found = findBundle(join(folder, name))
    if (found !== undefined) return found
  }
  return undefined
}

export async function admitStagedMacApp(appPath: string, tools: MacTools, version?: string): Promise<void> {
  const plist = join(appPath, 'Contents', 'Info.plist')
  const executable = join(appPath, 'Contents', 'MacOS', PRODUCT_NAME)
  // Answers what the tool printed, trimmed, so that the line end does not spoil the comparison in
  // requireValue. An exit code other than 0 throws with at most 1000 characters of output, stderr
  // first.
  const accepted = async (tool: string, args: readonly string[]) => {
    const { code, stdout, stderr } = await runTool(tools, tool, args)
    const reason = `${stderr}${stdout}`.trim().slice(0, MAX_REASON)
    if (code !== 0) throw new Error(`${tool} rejected staged app${reason && `: ${reason}`}`)
    return stdout.trim()
  }
  const requireValue = async (key: string, expected: string) => {
    const value = await accepted('plutil', ['-extract', key, 'raw', '-o', '-', plist])
    if (value !== expected) throw new Error(`staged app ${key} must be ${expected}`)
  }
  try {
    if (!look(appPath)?.isDirectory()) throw new Error('staged app root must be a real directory')
    if (basename(appPath) !== BUNDLE_NAME) throw new Error(`staged app must be named ${BUNDLE_NAME}`)
    if (!look(plist)?.isFile() || !look(executable)?.isFile()) {
      throw new Error(`staged app Info.plist and ${PRODUCT_NAME} executable must be regular files`)
    }
    accessSync(executable, constants.X_OK)
    // Without a requirement any signer would do, so admission ends here before codesign is run.
    if (tools.requirement === '') throw new Error('this build does not say who signs its updates')
    const signed = ['--verify', '--deep', '--strict', '--verbose=2', '-R', tools.requirement, appPath]
    // The signature covers Info.plist, so it is verified before the values in there are relied on.
    await accepted('codesign', signed)
    await requireValue('CFBundleIdentifier', BUNDLE_LABEL)
    await requireValue('CFBundleExecutable', PRODUCT_NAME)
    // A feed could hand out an old version, with its old faults, under a new name.
    if (version !== undefined) await requireValue('CFBundleShortVersionString', version)
  } catch (error) {
    throw new UpdateError('readiness-failed', `staged app admission failed: ${(error as Error).message}`)
  }
}

/**
 * The limit of 30 seconds is for each run of a tool, not for the whole admission.
 */
export const runTool = ({ folder }: MacTools, tool: string, args: readonly string[]) =>
  runProcess(join(folder, tool), args, { timeoutMs: TOOL_TIMEOUT_MS })
