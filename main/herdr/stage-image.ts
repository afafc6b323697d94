import { randomBytes } from 'node:crypto'
import { lstat, mkdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  normalizeImageExtension,
  ORLEND_CLIPBOARD_IMAGE_MAX_BYTES,
} from '../../shared/herdr/clipboard-image.ts'
import type { HerdrPasteResult } from '../../shared/ipc/records/herdr.ts'
import { messageOf } from '../../shared/message-of.ts'
import { isKnownHerdrHost, UnknownHerdrHostError } from './known-hosts.ts'

const MAX_BASE64_LENGTH = Math.ceil((ORLEND_CLIPBOARD_IMAGE_MAX_BYTES * 4) / 3) + 8

export type StageRemote = (hostId: string, remoteName: string, bytes: Uint8Array) => Promise<string>

/** Makes a pasted picture a file on the machine where the pane runs. The file stays. */
export async function stageImageOnHost(
  hostId: string,
  extension: string,
  dataBase64: string,
  stageRemote: StageRemote,
): Promise<HerdrPasteResult> {
  try {
    if (!isKnownHerdrHost(hostId)) throw new UnknownHerdrHostError(hostId)
    const image = decodeClipboardImageBase64(extension, dataBase64)
    const name = uniqueName(image.extension)
    const path =
      hostId === 'local'
        ? await stageLocally(name, image.bytes)
        : await stageRemote(hostId, name, image.bytes)
    return { ok: true, path }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

/** Throws when it is no picture that we take. */
export function decodeClipboardImageBase64(givenExtension: string, dataBase64: string) {
  const extension = normalizeImageExtension(givenExtension)
  if (!extension) {
    throw new Error(`clipboard image extension not allowed: ${givenExtension.trim() || '(empty)'}`)
  }
  if (!dataBase64) throw new Error('clipboard image bytes required')
  if (dataBase64.length > MAX_BASE64_LENGTH) {
    throw new Error(`image too large (base64 length ${dataBase64.length}; max ~${MAX_BASE64_LENGTH})`)
  }
  const bytes = Buffer.from(dataBase64, 'base64')
  if (bytes.length === 0) throw new Error('empty image')
  if (bytes.length > ORLEND_CLIPBOARD_IMAGE_MAX_BYTES) {
    throw new Error(`image too large (${bytes.length} bytes; max ${ORLEND_CLIPBOARD_IMAGE_MAX_BYTES})`)
  }
  return { extension, bytes }
}

const uniqueName = (extension: string) =>
  `orlend-clip-${Date.now().toString(36)}-${randomBytes(4).toString('hex')}.${extension}`

async function stageLocally(name: string, bytes: Uint8Array): Promise<string> {
  const directory = join(tmpdir(), `orlend-herdr-images-${process.getuid?.() ?? process.pid}`)
  await mkdir(directory, { recursive: true, mode: 0o700 })
  // Everybody on the machine can make a folder of this name first, and exchange what is in it.
  const found = await lstat(directory)
  if (!found.isDirectory() || found.uid !== process.getuid?.() || found.mode & 0o022) {
    throw new Error('stage dir unsafe')
  }
  const path = join(directory, name)
  await writeFile(path, bytes, { mode: 0o600, flag: 'wx' })
  return path
}

/** The path as the terminal pastes it, so that the program in the pane takes it as one piece. */
export const pastePathPayload = (absolutePath: string) => `\x1b[200~${absolutePath}\x1b[201~`
