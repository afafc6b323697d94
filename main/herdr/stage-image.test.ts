/*
 * Checks how a pasted picture is taken in and written to a private folder, here and on another
 * machine. The local tests write real files under the temporary folder. For the other machine the
 * compiled command is run here, with its folder replaced by one of the test's own.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { compileHerdrImageStage, HERDR_IMAGE_STAGE_DIR } from './remote-image.ts'
import { decodeClipboardImageBase64, stageImageOnHost } from './stage-image.ts'

const stageRemote = () => Promise.reject(new Error('no other machine'))

test('a pasted picture becomes a private file', async () => {
  const staged = await stageImageOnHost('local', ' .JPEG', 'cGljdHVyZQ==', stageRemote)
  if (!staged.ok) throw new Error(staged.error)
  onTestFinished(() => rmSync(staged.path))
  expect(staged.path).toMatch(/\/orlend-clip-[a-z0-9]+-[0-9a-f]{8}\.jpg$/)
  expect(readFileSync(staged.path, 'utf8')).toBe('picture')
  expect(statSync(staged.path).mode & 0o777).toBe(0o600)
  expect(statSync(dirname(staged.path)).mode & 0o777).toBe(0o700)
  // The id is refused for itself, before anything is said of stageRemote's failure.
  expect(await stageImageOnHost('-x', 'png', 'AAAA', stageRemote)).toEqual({
    ok: false,
    error: 'unknown herdr host: -x (known: local)',
  })
})

test('no picture goes into a folder that others can change', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orlend-stage-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // tmpdir reads TMPDIR at the time of the call, so the pictures go below this test's folder.
  vi.stubEnv('TMPDIR', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  const images = join(folder, `orlend-herdr-images-${process.getuid!()}`)
  const stage = () => stageImageOnHost('local', 'png', 'AAAA', stageRemote)
  const refused = { ok: false, error: 'stage dir unsafe' }
  // The target is private and belongs to the same user, so the refusal is due to the link itself.
  symlinkSync(mkdtempSync(join(folder, 'other-')), images)
  expect(await stage()).toEqual(refused)
  rmSync(images)
  mkdirSync(images)
  // The umask narrows the mode that mkdir gives, so chmod is needed to open the folder to others.
  chmodSync(images, 0o777)
  expect(await stage()).toEqual(refused)
  chmodSync(images, 0o700)
  expect(await stage()).toMatchObject({ ok: true })
})

// The last two rows meet different limits. 22,369,631 characters are one too many and are refused
// by their length. 22,369,624 pass that check but decode to 22,369,624 / 4 * 3 = 16,777,218 bytes,
// two more than allowed.
test.each([
  ['tiff', 'AAAA', 'clipboard image extension not allowed: tiff'],
  [' ', 'AAAA', 'clipboard image extension not allowed: (empty)'],
  ['png', '', 'clipboard image bytes required'],
  ['png', '!!!!', 'empty image'],
  ['png', 'A'.repeat(22_369_631), 'image too large (base64 length 22369631; max ~22369630)'],
  ['png', 'A'.repeat(22_369_624), 'image too large (16777218 bytes; max 16777216)'],
])('what is no picture that we take: %s', (extension, data, error) => {
  expect(() => decodeClipboardImageBase64(extension, data)).toThrow(error)
})

test('another machine writes the picture where nothing is yet, and only into a folder of its own', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orlend-stage-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const { args, executable, path } = compileHerdrImageStage('orlend-clip-abc123-0123abcd.png')
  const stage = (directory: string) => {
    // The folder is written into the words of the command, so it is replaced in all of them.
    const moved = args.map((arg) => arg.replaceAll(HERDR_IMAGE_STAGE_DIR, directory))
    const { status, stderr } = spawnSync(executable, moved, { input: 'picture', encoding: 'utf8' })
    return { status, stderr }
  }
  const images = join(folder, 'images')
  expect(stage(images)).toEqual({ status: 0, stderr: '' })
  const file = path.replace(HERDR_IMAGE_STAGE_DIR, images)
  expect(readFileSync(file, 'utf8')).toBe('picture')
  expect(execFileSync('ls', ['-l', file], { encoding: 'utf8' })).toMatch(/^-rw-------/)
  expect(stage(images)).toEqual({ status: 73, stderr: 'orlend-remote-plan: stage path already exists\n' })
  symlinkSync(images, join(folder, 'link'))
  expect(stage(join(folder, 'link')).stderr).toBe('orlend-remote-plan: stage dir is a symlink\n')

  const unsafe = { status: 73, stderr: 'orlend-remote-plan: stage dir unsafe\n' }
  // With the file gone, a refusal can no longer come from its being there, and the last check on
  // it shows that the refused runs wrote nothing.
  rmSync(file)
  chmodSync(images, 0o722)
  expect(stage(images)).toEqual(unsafe)
  chmodSync(images, 0o700)
  // Giving a folder to another user takes root, so a foreign owner is tried under root alone.
  if (process.getuid!() === 0) {
    chownSync(images, 65_534, 65_534)
    expect(stage(images)).toEqual(unsafe)
  }
  expect(existsSync(file)).toBe(false)
  // A name that leads out of the folder is refused while the command is being made, before
  // anything runs.
  expect(() => compileHerdrImageStage('../orlend-clip-abc123-0123abcd.png')).toThrow('not a product token')
})
