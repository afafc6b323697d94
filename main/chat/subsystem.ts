/*
 * Connects the pages with agents that converse on this machine or on others. The chat service is
 * made by the first call that needs it and shared by later ones, while calls that merely look,
 * such as the list of running chats, do not make it. A page joins the audience of an agent before
 * it opens or messages it, and what the service tells goes to that audience. When a host changes
 * its routing or this machine its identity, the chats concerned are closed and what was remembered
 * of the host is dropped.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { Effect, Layer } from 'effect'
import type { ChatApi } from '../../shared/ipc/page-api.ts'
import type { OpenSubsystem, Run, Shell } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { EntitySource } from '../kernel/index.ts'
import { endLeftRunning, spawnEnvSettled } from '../process/index.ts'
import { Ssh } from '../ssh/index.ts'
import { SettingsService } from '../state/index.ts'
import { spawnLocalAgent } from './agent-child.ts'
import { resolveHermesStationIdentity } from './agent-keys.ts'
import { Audience } from './audience.ts'
import { forgetAvatars, fetchAgentAvatar } from './avatars.ts'
import { type ChatService, createChatService } from './chat-service.ts'
import { endChatsWithCards } from './chats-of-cards.ts'
import { subscribeAuthorities } from './hermes-hosts.ts'
import { createHermesTransport } from './hermes-transport.ts'
import { forgetHost, fetchAgentIdentity } from './identities.ts'
import { fetchHermesBundle } from './profiles.ts'
import { spawnRemoteAgent } from './remote-agent.ts'

/**
 * An effect and not a value: each run asks the settings again, so callers do not hold on to an old
 * identity.
 */
const identityOf = SettingsService.use(({ get }) =>
  Effect.map(get, ({ station }) => resolveHermesStationIdentity(station)),
)

/** Conversations with agents that have no terminal, and who these agents are. */
export const chats = {
  services: Layer.effect(EntitySource)(
    Effect.map(Effect.context<SettingsService | Ssh>(), (services) => {
      // The captured services let a plain promise function run effects long after the layer was
      // built.
      const run = Effect.runPromiseWith(services)
      const hermes = createHermesTransport(() => run(Ssh))
      return async () => fetchHermesBundle(hermes, await run(identityOf))
    }),
  ),

  open: ({ run, messages, platform }: Shell<SettingsService | Ssh | CanvasesService>): OpenSubsystem => {
    // `opening` is for callers that can wait; `service` is set once it succeeded, for those that
    // must answer at once, such as `liveWork` and the audience.
    let opening: Promise<ChatService> | undefined
    let service: ChatService | undefined
    const audience = new Audience(messages, (agentKey, isHeld) => service?.hold(agentKey, isHeld))
    const runningAgents = join(platform.app.userDataPath, 'running-agents')
    // Undefined until the start step has run; waiting for it then passes at once.
    let formerAgents: Promise<void> | undefined
    // The promise is stored before anything is awaited, so two calls at the same moment share one
    // opening. A failure is forgotten for the next call, but still thrown to those who waited for
    // this one.
    const chat = () =>
      (opening ??= openChats(run, audience, runningAgents).then(
        (opened) => (service = opened),
        (error: unknown) => {
          // The settings may be in order the next time.
          opening = undefined
          throw error
        },
      ))
    /** `undefined` when the chats have not been opened yet, or could not be. */
    const opened = async () => opening?.catch(() => undefined)
    /**
     * The agents' program may be in a place that only the operator's shell knows. And what a killed run has left must not
     * work on the same conversation.
     */
    const chatWithPrograms = async () => {
      await spawnEnvSettled()
      await formerAgents
      return chat()
    }
    const selfHost = async () => (await run(identityOf)).agentHostId
    const hermes = createHermesTransport(() => run(Ssh))
    // Registered apart from the chats, so remembered identities and avatars are dropped even if no
    // chat was ever opened.
    subscribeAuthorities(forget)

    const calls: CallsOf<ChatApi> = {
      agentIdentity: async (_page, key) => fetchAgentIdentity(key, await selfHost(), hermes),
      agentAvatar: async (_page, key) => fetchAgentAvatar(key, await selfHost(), hermes),
      agentMessage: async (page, agentKey, text) => {
        const { agentMessage } = await chatWithPrograms()
        // Joined before the message goes out, so that the events it causes find this page in the
        // audience.
        audience.join(page, agentKey)
        return agentMessage(agentKey, text)
      },
      // Waits for an opening under way. If there was none, or it failed, the list is empty.
      chatsRunning: async () => [...((await opened())?.activity().keys() ?? [])],
      chatRecall: async (_page, agentKey) => (await opened())?.recall(agentKey),
      chatOpen: async (page, agentKey, ...more) => {
        const { open } = await chatWithPrograms()
        audience.join(page, agentKey)
        return open(agentKey, ...more)
      },
      // From here on the calls wait neither for the operator's shell nor for the former agents,
      // yet each still opens the service if there is none.
      chatPrompt: async (_page, ...args) => (await chat()).prompt(...args),
      chatTurn: async (_page, agentKey) => (await chat()).turn(agentKey),
      chatPermission: async (_page, ...args) => (await chat()).answerPermission(...args),
      chatSetModel: async (_page, ...args) => (await chat()).setModel(...args),
      chatClose: async (_page, agentKey) => (await chat()).close(agentKey),
      chatBeginNodeDelete: async (_page, resources) => (await chat()).nodeDeletes.beginNodeDelete(resources),
      chatFinishNodeDelete: async (_page, leaseId) => (await chat()).nodeDeletes.finishNodeDelete(leaseId),
    }
    // Catches its own failure, because `chatWithPrograms` awaits this promise: a rejection would
    // make every later message and opening fail.
    const endFormerAgents = async () => {
      try {
        await endLeftRunning(runningAgents)
      } catch (error) {
        console.error('[chat] agents of a killed run may still work:', error)
      }
    }
    // The start step does not wait for the clean-up; it keeps the promise, and the first message
    // or opening waits instead.
    return {
      calls,
      start: [{ name: 'chats', run: () => void (formerAgents = endFormerAgents()) }],
      memberActivity: async () => ({ agentActivity: (await opened())?.activity() }),
      // Cannot wait, so the count is undefined until an opening has succeeded.
      liveWork: () => ({ workingChats: service?.workingCount() }),
      end: [
        {
          name: 'chats',
          // Waits for an opening under way, so that a service which arrives late is closed too.
          // Two retained receipts give a message, none gives undefined.
          drain: async () => {
            const retained = await (await opened())?.closeAll()
            if (!retained?.length) return undefined
            return { message: `hermes shutdown retained ${retained.length} teardown receipt(s)` }
          },
        },
      ],
    }
  },
}

async function openChats(
  run: Run<SettingsService | Ssh | CanvasesService>,
  audience: Audience,
  runningAgents: string,
): Promise<ChatService> {
  // Replaced when the settings change. `isRemote` reads the variable at each call, so it judges by
  // the identity of the moment.
  let { agentHostId } = await run(identityOf)
  const isRemote = (host: string) => host !== agentHostId
  const service = createChatService({
    isRemote,
    workingDirectory: homedir,
    // Decided at each start: once this machine has become `studio`, an agent on `studio` is
    // started locally.
    startAgent: (target) =>
      isRemote(target.host)
        ? spawnRemoteAgent(() => run(Ssh), target)
        : spawnLocalAgent(target, runningAgents),
    tell: (event) => audience.tell(event),
  })
  // Only remote hosts are concerned; a routing change under this machine's own key closes no chat
  // here.
  subscribeAuthorities((key) =>
    service.closeOn(
      (host) => host === key && isRemote(host),
      `remote chat closed because host ${key} routing changed`,
    ),
  )
  const canvases = await run(CanvasesService)
  // The documents are handed over as a function, so they are read when they are needed and not as
  // they were at the opening.
  canvases.subscribeChanges(endChatsWithCards(service, () => run(canvases.liveDocuments)))
  const settings = await run(SettingsService)
  // Other changes of the settings end at the comparison. From `local` to `studio`, chats on both
  // hosts are closed: those on `local` ran here under the old key, those on `studio` were held to
  // be remote. The new identity is set first, so that whatever follows already sees it.
  settings.subscribe(({ station }) => {
    const [before, after] = [agentHostId, resolveHermesStationIdentity(station).agentHostId]
    if (after === before) return
    agentHostId = after
    forget(before)
    forget(after)
    service.closeOn(
      (host) => host === before || host === after,
      "chat closed because this machine's identity changed",
    )
  })
  return service
}

/** Another machine stands behind the host key from now on. */
function forget(host: string): void {
  // The avatars are not waited for, so whoever announces the change is not held up.
  forgetHost(host)
  void forgetAvatars(host)
}
