import { createRequire } from 'node:module'

/** SOL_LOCAL and LOCAL_PEERPID, or SOL_SOCKET and SO_PEERCRED. The answer begins with the process id. */
const OPTIONS: { readonly [platform in NodeJS.Platform]?: readonly [level: number, name: number] } = {
  darwin: [0, 2],
  linux: [1, 17],
}
const CREDENTIALS_BYTES = 12

type GetSocketOption = (
  descriptor: number,
  level: number,
  name: number,
  value: Int32Array,
  length: Uint32Array,
) => number

/** The library is native code: a broken one must not keep the application from starting. */
const load = createRequire(import.meta.url)
let getSocketOption: GetSocketOption | undefined

/** Asks the system who is at the other end of a Unix socket. Throws where it cannot be asked. */
export function peerPidOf(descriptor: number): number | undefined {
  const option = OPTIONS[process.platform]
  if (!option) throw new Error(`peer credentials are unsupported on ${process.platform}`)
  getSocketOption ??= loadGetSocketOption()
  const credentials = new Int32Array(CREDENTIALS_BYTES / 4)
  const failed = getSocketOption(descriptor, ...option, credentials, Uint32Array.of(CREDENTIALS_BYTES))
  const pid = credentials[0]!
  return failed || pid <= 0 ? undefined : pid
}

function loadGetSocketOption(): GetSocketOption {
  const library = (load('koffi') as typeof import('koffi')).load(null)
  return library.func('int getsockopt(int, int, int, void *, uint32_t *)') as unknown as GetSocketOption
}
