import { Context } from 'effect'
import type { SshTransport } from './ssh-transport.ts'

/** The way to other machines. */
export class Ssh extends Context.Service<Ssh, SshTransport>()('@orlend/SshTransport') {}
