import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

const plist = (version: string) => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<dict>
	<key>CFBundleExecutable</key>
	<string>Orlend Ruvoded</string>
	<key>CFBundleIdentifier</key>
	<string>brannoc.orlendcommand</string>
	<key>CFBundleShortVersionString</key>
	<string>${version}</string>
</dict>
</plist>
`

/** An application as macOS has it, whose program runs the script. */
export function makeBundle(folder: string, script: string, version = '0.10.0'): string {
  const contents = join(folder, 'Orlend Ruvoded.app', 'Contents')
  mkdirSync(join(contents, 'MacOS'), { recursive: true })
  writeFileSync(join(contents, 'Info.plist'), plist(version))
  writeProgram(join(contents, 'MacOS', 'Orlend Ruvoded'), script)
  return join(contents, '..')
}

export function writeProgram(path: string, script: string): string {
  writeFileSync(path, `#!/bin/sh\n${script}\n`)
  chmodSync(path, 0o755)
  return path
}

/** What the three tools of macOS do here, with their own arguments. A "ZIP" file is a tar archive. */
export function makeTools(folder: string, codesign = 'exit 0') {
  mkdirSync(folder)
  writeProgram(join(folder, 'ditto'), 'if [ "$1" = -x ]; then tar -xf "$3" -C "$4"; else cp -R "$1" "$2"; fi')
  writeProgram(join(folder, 'codesign'), codesign)
  writeProgram(join(folder, 'plutil'), `sed -n "/<key>$2</{n;s/.*<string>\\(.*\\)<.*/\\1/p;}" "$6"`)
  return { folder, requirement: '=anchor apple generic' }
}

/** Serves what stands in the folder as the newest release. */
export async function publish(folder: string, version: string, news: object = {}): Promise<string> {
  const zip = join(folder, '..', 'release.zip')
  execFileSync('tar', ['-cf', zip, '-C', folder, '.'])
  const sha256 = createHash('sha256').update(readFileSync(zip)).digest('hex')
  const latest = JSON.stringify({ version, releaseNotes: 'Faster', file: 'release.zip', sha256, ...news })
  const server = createServer(({ url }, response) =>
    url === '/mac/arm64/latest.json' ? response.end(latest) : response.end(readFileSync(zip)),
  )
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/mac/arm64/`
}
