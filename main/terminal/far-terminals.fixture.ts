import { LocalSessionHost } from './session-host.ts'
import { startTermControlServer } from './control-server.ts'

// Another machine with one terminal, in which every key comes back.
const [home = ''] = process.argv.slice(2)
const host = new LocalSessionHost()
await startTermControlServer(host, { home })
host.create({ bindingId: 'far', launch: { kind: 'command', argv: ['/bin/cat'] } })
process.send!('ready')
process.once('disconnect', () => void host.shutdownAll().then(() => process.exit()))
