import { homedir } from 'node:os'
import { Effect, Layer } from 'effect'
import type { ChatApi } from '../../shared/ipc/page-api.ts'
import type { OpenSubsystem, Shell } from '../app/subsystem.ts'
import { type CallsOf, NOT_YET } from '../ipc/calls.ts'
import { EntitySource } from '../kernel/snapshots-service.ts'
import { spawnEnvSettled } from '../process/spawn-environment.ts'
import { SettingsService } from '../state/settings-service.ts'
import { spawnLocalAgent } from './agent-child.ts'
import { resolveHermesStationIdentity } from './agent-keys.ts'
import { type ChatService, createChatService } from './chat-service.ts'
import { readAvatar } from './avatars.ts'
import { forgetHost, readIdentity } from './identities.ts'
import { fetchProfiles } from './profiles.ts'

const identityOf = SettingsService.use(({ get }) =>
  Effect.map(get, ({ station }) => resolveHermesStationIdentity(station)),
)

/** Conversations with agents that have no terminal, and who these agents are. */
export const chats = {
  services: Layer.effect(EntitySource)(
    Effect.map(
      Effect.context<SettingsService>(),
      (services) => () => Effect.runPromiseWith(services)(identityOf).then(fetchProfiles),
    ),
  ),

  open: ({ run, push }: Shell<SettingsService>): OpenSubsystem => {
    let opening: Promise<ChatService> | undefined
    const chat = () => (opening ??= openChats({ run, push }))
    /** The agents' program may be in a place that only the operator's shell knows. */
    const chatWithPrograms = async () => {
      await spawnEnvSettled()
      return chat()
    }
    const selfHost = async () => (await run(identityOf)).agentHostId

    const calls: CallsOf<ChatApi> = {
      agentIdentity: async (_page, key) => readIdentity(key, await selfHost()),
      agentAvatar: async (_page, key) => readAvatar(key, await selfHost()),
      agentMessage: async (_page, ...args) => (await chatWithPrograms()).agentMessage(...args),
      chatOpen: async (_page, ...args) => (await chatWithPrograms()).open(...args),
      chatPrompt: async (_page, ...args) => (await chat()).prompt(...args),
      chatPermission: async (_page, ...args) => (await chat()).answerPermission(...args),
      chatSetModel: async (_page, ...args) => (await chat()).setModel(...args),
      chatClose: async (_page, agentKey) => (await chat()).close(agentKey),
      chatBeginNodeDelete: async (_page, resources) => (await chat()).fence.begin(resources),
      chatFinishNodeDelete: async (_page, leaseId) => (await chat()).fence.finish(leaseId),
    }
    return {
      calls,
      end: [
        {
          name: 'chats',
          drain: async () => {
            const retained = await (await opening)?.closeAll()
            if (!retained?.length) return undefined
            return { message: `hermes shutdown retained ${retained.length} teardown receipt(s)` }
          },
        },
      ],
    }
  },
}

async function openChats({ run, push }: Pick<Shell<SettingsService>, 'run' | 'push'>): Promise<ChatService> {
  let { agentHostId } = await run(identityOf)
  const service = createChatService({
    workingDirectory: () => homedir(),
    startAgent: (target) => {
      if (target.host === agentHostId) return spawnLocalAgent(target)
      throw new Error(`hermes host ${target.host} is not a configured remote endpoint. ${NOT_YET}`)
    },
    tell: (event) => push('chatEvent', event),
  })
  const settings = await run(SettingsService)
  settings.subscribe(({ station }) => {
    const before = agentHostId
    agentHostId = resolveHermesStationIdentity(station).agentHostId
    if (agentHostId === before) return
    void forgetHost(before)
    void forgetHost(agentHostId)
    service.closeOn((host) => host === before, "chat closed because this machine's identity changed")
  })
  return service
}
