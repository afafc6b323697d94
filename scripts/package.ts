/*
 * Packs the application to be handed out. On a Mac, or with the word "macos", it makes a zip for
 * each of the two kinds of processor; elsewhere it makes a folder that runs by itself and, where
 * dpkg-deb exists, an installer from that folder.
 */
import { dirname, join, relative } from 'node:path'
import { ensureBrowser } from './browser.ts'
import { packageForDebian } from './package/debian.ts'
import { packageApplication } from './package/folder.ts'
import { canSign, packageForMac } from './package/macos.ts'

const shown = (path: string) => relative(process.cwd(), path)

if (process.platform === 'darwin' || process.argv[2] === 'macos') {
  // Ends the process if no browser can be had, before any packing begins.
  ensureBrowser()
  for (const kind of ['arm64', 'x64']) {
    const zip = await packageForMac(
      `darwin-${kind}`,
      join(import.meta.dirname, '..', 'release', `mac-${kind}`),
    )
    console.log(`For Macs of the kind ${kind}: ${shown(zip)}`)
  }
  if (!canSign()) {
    console.log('Macs with Apple’s chip will not start it: only a Mac can sign it. Make it there to use it.')
  }
} else {
  const launcher = await packageApplication()
  console.log(`The folder ${shown(dirname(launcher))} runs by itself; start it with ${shown(launcher)}`)
  // Needs the finished folder, which it finds through the path of the launcher.
  const installer = packageForDebian(launcher)
  console.log(
    installer === undefined
      ? 'There is no package to install, since this machine has no dpkg-deb to make one.'
      : `Install it with: sudo apt install "./${shown(installer)}"`,
  )
}
