import { dirname, relative } from 'node:path'
import { packageForDebian } from './package/debian.ts'
import { packageApplication } from './package/folder.ts'

const shown = (path: string) => relative(process.cwd(), path)

const launcher = await packageApplication()
console.log(`The folder ${shown(dirname(launcher))} runs by itself; start it with ${shown(launcher)}`)
if (process.platform === 'linux') {
  const installer = packageForDebian(launcher)
  console.log(
    installer === undefined
      ? 'There is no package to install, since this machine has no dpkg-deb to make one.'
      : `Install it with: sudo apt install "./${shown(installer)}"`,
  )
}
