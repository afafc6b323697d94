import { chmodSync, readdirSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { build } from 'vite'

const root = join(import.meta.dirname, '..')

/**
 * Builds each program of cli/ into one script, with a launcher beside it that has the program's name. An agent's PATH may
 * hold no Node.js, or an old one, so the launcher runs the one that is given here, as long as both move together.
 */
export async function buildPrograms(folder: string, node: string): Promise<void> {
  for (const name of readdirSync(join(root, 'cli'))) {
    await build({
      root,
      configFile: false,
      logLevel: 'warn',
      publicDir: false,
      ssr: { noExternal: true },
      build: {
        ssr: `cli/${name}/main.ts`,
        outDir: folder,
        emptyOutDir: false,
        target: 'node24',
        minify: false,
        // This form starts a little faster than the other one.
        rollupOptions: { output: { format: 'cjs', entryFileNames: `${name}.cjs` } },
      },
    })
    const launcher = join(folder, name)
    writeFileSync(launcher, launcherOf(`${name}.cjs`, relative(folder, node)))
    chmodSync(launcher, 0o755)
  }
  writeFileSync(join(folder, 'bash-env.sh'), BASH_ENV)
}

/** It starts no other program, and drops the options that are meant for the programs of a project. */
const launcherOf = (script: string, node: string): string => `#!/bin/sh
unset NODE_OPTIONS
exec "\${0%/*}/${node}" "\${0%/*}/${script}" "$@"
`

/** Puts the folder back on the PATH of a bash that has lost it. Bash reads this at its start when BASH_ENV names it. */
const BASH_ENV = `case :$PATH: in
  *:"\${BASH_ENV%/*}":*) ;;
  *) PATH=\${BASH_ENV%/*}:$PATH ;;
esac
`
