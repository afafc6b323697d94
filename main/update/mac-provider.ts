import { createWriteStream, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { json } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import type { AvailableRelease, UpdateDownloadProgress } from '../../shared/ipc/records/application.ts'
import {
  boundedText,
  decoded,
  matching,
  optional,
  record,
  sha256,
  text,
} from '../../shared/work/strict-decoder.ts'
import { boundedRuntimeValue } from '../base/bounds.ts'
import { sha256OfFile } from '../base/sha256-of-file.ts'
import { exchange } from './exchange.ts'
import { admitStagedMacApp, expandMacUpdateZip, type MacTools, runTool } from './staged-app.ts'
import { UpdateError } from './update-error.ts'
import type { StagedUpdate, UpdateProvider } from './update-service.ts'

/** The feed is a folder on a web server: this file in it names the newest version, and its ZIP file beside it. */
const NEWEST = 'latest.json'
const ANSWER_MS = 30_000
const MIB = 1024 * 1024
const MOST_NEWS_BYTES = MIB
/** Several times what a release takes. */
const MOST_RELEASE_BYTES = 1024 * MIB

interface FeedEntry extends AvailableRelease {
  readonly file: string
  readonly sha256: string
}

const feedEntry = record<FeedEntry>({
  version: matching(/^\d{1,9}\.\d{1,9}\.\d{1,9}$/, 'a version of three numbers'),
  releaseDate: optional(text),
  releaseName: optional(text),
  releaseNotes: optional(text),
  file: boundedText(1, 1024),
  sha256,
})

interface Options {
  readonly currentVersion: string
  /** The address of the feed; empty in a build that is no release. */
  readonly feed: string
  /** The application that runs; nothing when it is not installed as one. */
  readonly bundle: string | undefined
  readonly tools: MacTools
  /** Where agents in a sandbox may not write. It holds nothing else. */
  readonly folder: string
  /** May lower the limit, never raise it. */
  readonly mostReleaseBytes?: number
}

export function macProvider({
  currentVersion,
  feed,
  bundle,
  tools,
  folder: downloads,
  mostReleaseBytes,
}: Options): UpdateProvider {
  let newest: FeedEntry | undefined
  const beside = bundle === undefined ? '' : join(dirname(bundle), '.orlend-update')
  /** An application that was killed has let go of nothing. */
  let removeLeftovers = () => {
    removeLeftovers = () => {}
    remove(downloads)
    remove(beside)
  }
  const ask = async (path: string, signal?: AbortSignal) => {
    const response = await fetch(`${feed.replace(/\/+$/, '')}/${path}`, { signal: signal ?? null })
    if (!response.ok) throw new Error(`the release feed answered ${response.status} for ${path}`)
    return response
  }

  return {
    findRelease: async () => {
      if (bundle === undefined || feed === '') {
        throw new UpdateError('not-packaged', 'updates are only available in packaged builds')
      }
      removeLeftovers()
      try {
        const news = await ask(NEWEST, AbortSignal.timeout(ANSWER_MS))
        newest = decoded(feedEntry, await json(piecesOf(news, MOST_NEWS_BYTES)))
      } catch (error) {
        throw new UpdateError('check-failed', (error as Error).message || 'update check failed')
      }
      const { file: _file, sha256: _sha256, ...release } = newest
      return isNewer(release.version, currentVersion) ? release : undefined
    },

    fetch: async (_release, onProgress) => {
      const { file, sha256, version } = newest!
      mkdirSync(downloads, { recursive: true, mode: 0o700 })
      const folder = mkdtempSync(join(downloads, 'orlend-update-proof-'))
      const discard = () => {
        process.off('exit', discard)
        remove(folder)
        remove(beside)
      }
      // An operator who quits without it has it fetched again.
      process.once('exit', discard)
      const zip = join(folder, 'update.zip')
      const expanded = join(folder, 'expanded')
      try {
        const most = boundedRuntimeValue(mostReleaseBytes, MOST_RELEASE_BYTES)
        await download(await ask(file), most, zip, onProgress)
        if ((await sha256OfFile(zip)) !== sha256) {
          throw new UpdateError('download-failed', 'the download is not what the release feed announced')
        }
        mkdirSync(expanded)
        const { appPath, executablePath } = await expandMacUpdateZip(zip, expanded, tools, version)
        const admitAgain = async () => {
          await admitStagedMacApp(appPath, tools, version)
          return executablePath
        }
        const prepareInstall = async () => {
          if ((await sha256OfFile(zip)) !== sha256) {
            throw new UpdateError('candidate-mismatch', 'downloaded update ZIP changed after readiness mint')
          }
          const copy = await copyInto(beside, appPath, tools)
          await admitStagedMacApp(copy, tools, version)
          return () => {
            // The running application and the new one change places.
            exchange(copy, bundle!)
            discard()
          }
        }
        return { admitAgain, prepareInstall, discard } satisfies StagedUpdate
      } catch (error) {
        discard()
        throw error
      }
    },
  }
}

const remove = (path: string) => rmSync(path, { recursive: true, force: true })

/** Of what does not come whole, nothing stays. */
async function copyInto(folder: string, appPath: string, tools: MacTools): Promise<string> {
  const copy = join(folder, basename(appPath))
  try {
    remove(folder)
    mkdirSync(folder)
    const { code, stderr } = await runTool(tools, 'ditto', [appPath, copy])
    if (code !== 0) throw new Error(stderr.trim())
    return copy
  } catch (error) {
    remove(folder)
    throw new UpdateError(
      'install-refused',
      `${dirname(folder)} takes no update: ${(error as Error).message}`,
    )
  }
}

async function download(
  response: Response,
  most: number,
  path: string,
  onProgress: (progress: UpdateDownloadProgress) => void,
): Promise<void> {
  const total = Number(response.headers.get('content-length')) || 0
  const start = performance.now()
  let transferred = 0
  let told = -1
  const counted = async function* (pieces: AsyncIterable<Uint8Array>) {
    for await (const piece of pieces) {
      transferred += piece.length
      const percent = total === 0 ? 0 : Math.min(100, Math.floor((100 * transferred) / total))
      const bytesPerSecond = (1000 * transferred) / (performance.now() - start)
      if (percent !== told) onProgress({ percent: (told = percent), bytesPerSecond, transferred, total })
      yield piece
    }
  }
  await pipeline(piecesOf(response, most), counted, createWriteStream(path, { flags: 'wx' }))
}

/** The limit guards against a server that sends without end. */
async function* piecesOf({ body }: Response, most: number): AsyncGenerator<Uint8Array> {
  let bytes = 0
  for await (const piece of Readable.fromWeb(body as never)) {
    bytes += piece.length
    if (bytes > most)
      throw new UpdateError('download-failed', `the release feed sends more than ${most} bytes`)
    yield piece
  }
}

const isNewer = (version: string, than: string): boolean =>
  version.localeCompare(than, 'en', { numeric: true }) > 0
