/*
 * Answers the operator's browser calls, mostly by passing them to the session service under the
 * one UI owner. Arguments are treated as unchecked input: exactly counts them for most calls, and
 * ids, refs and wipe confirmations are tested before the service is awaited. Opening a page and
 * wiping a profile both wait in the middle, for a lookup or for the operator's answer, so they ask
 * before and after whether UI work is still admitted. Refusals are returned as values, not thrown.
 */
import type { Dialogs, DesktopWindow, PageContents } from '../../../platform/index.ts'
import { exactRecord } from '../../../shared/ipc/exact-record.ts'
import type { BrowserApi } from '../../../shared/ipc/page-api.ts'
import type { CallsOf } from '../../ipc/calls.ts'
import { BROWSER_MAX_REF_BYTES } from '../limits.ts'
import { isValidProfileId, parseBrowserSessionId } from '../rules.ts'
import { parseBrowserSurfaceBounds } from '../surface-bounds.ts'
import {
  BROWSER_UI_SESSION_OWNER,
  type BrowserBounds,
  type BrowserFailure,
  type BrowserResult,
} from '../types.ts'
import { isUtf8WithinLimit } from '../utf8.ts'
import { isPrivateAddress } from '../open-link.ts'
import type { BrowserSessionService } from './browser-session-service.ts'
import { fetchWebPicture } from '../web-picture.ts'
import { refuse } from './failure.ts'
import type { PageTargetResolver } from './page-target.ts'

interface Options {
  /** Settles at the end of the start, before any page can call. */
  readonly sessions: Promise<BrowserSessionService>
  readonly resolveTarget: PageTargetResolver
  readonly dialogs: Pick<Dialogs, 'messageBox'>
}

/**
 * Index of the wipe button in the dialog's buttons array; index 0 is Cancel.
 */
const WIPE = 1

/** What the operator does with web pages. The agents' pages cannot be reached from here. */
export function browserCalls({ sessions, resolveTarget, dialogs }: Options): CallsOf<BrowserApi> {
  const own = BROWSER_UI_SESSION_OWNER
  // Tests the id before waiting for the service, so a malformed id is refused even while sessions
  // is pending. Whether the owner has such a session is left to ask.
  const withSession = async <Data>(
    sessionId: unknown,
    ask: (service: BrowserSessionService, id: string) => BrowserResult<Data> | Promise<BrowserResult<Data>>,
  ) => {
    const id = parseBrowserSessionId(sessionId)
    return id.ok ? ask(await sessions, id.value) : id
  }

  return {
    browserProfiles: exactly(async () => (await sessions).listProfiles()),
    browserSurfaceConfig: exactly(async () => (await sessions).surfaceConfig()),

    browserOpen: exactly(async (_page, input) => {
      const ref = exactRecord(input, 'ref')?.ref
      // Without a usable record ref is undefined, and the type test refuses it.
      if (typeof ref !== 'string' || ref === '' || !isUtf8WithinLimit(ref, BROWSER_MAX_REF_BYTES)) {
        return refuse('invalid', 'canonical bounded page ref required')
      }
      const service = await sessions
      if (!service.isUiAdmissionOpen) return SHUTTING_DOWN
      // Also handed to openForOwner, which can look the node up again and refuse if its address
      // changed while the page was being opened.
      const resolve = () => resolveTarget(ref)
      const target = await service.retainUiIngress('page-resolve', resolve)
      // A shutdown may have begun during the lookup; without this second look a page would still
      // be requested.
      if (!service.isUiAdmissionOpen) return SHUTTING_DOWN
      return target.ok ? service.openForOwner(own, target.data, undefined, resolve) : target
    }),

    browserClose: exactly((_page, sessionId) =>
      withSession(sessionId, (service, id) => service.closeForOwner(own, id)),
    ),
    browserStop: exactly((_page, sessionId) =>
      withSession(sessionId, (service, id) => service.stopForOwner(own, id)),
    ),
    browserSessionState: exactly((_page, sessionId) =>
      withSession(sessionId, (service, id) => service.stateForOwner(own, id)),
    ),
    browserSessionList: exactly(async () => (await sessions).listForOwner(own)),

    browserOverview: async () => (await sessions).overview(),
    browserIsPrivate: async (_page, url) => typeof url === 'string' && isPrivateAddress(url),
    browserPicture: async (_page, url) => (await fetchWebPicture(url)) ?? null,

    browserSetBounds: exactly((_page, sessionId, input) =>
      withSession(sessionId, (service, id) => {
        // Four zeros take the page off the window instead of giving it an empty area. A width of 0
        // with a height of 10 is not parked and goes to the parser.
        if (isParked(input)) return service.closeForOwner(own, id)
        const bounds = parseBrowserSurfaceBounds(input)
        return bounds.ok ? service.setBounds(id, bounds.value) : bounds
      }),
    ),

    // Left out of exactly: surplus arguments gather in more and earn the same refusal as a wrong
    // confirmation.
    browserWipeProfile: async ({ window }, input, ...more: readonly unknown[]) => {
      const { profileId, confirmation } = exactRecord(input, 'profileId', 'confirmation') ?? {}
      // The id test comes first, so two missing values, though equal, do not pass as a
      // confirmation.
      if (!isValidProfileId(profileId) || confirmation !== profileId || more.length > 0) {
        return refuse('invalid', 'exact profile confirmation required')
      }
      const service = await sessions
      if (!service.isUiAdmissionOpen) return SHUTTING_DOWN
      const isConfirmed = await service.retainUiIngress('profile-wipe-confirmation', () =>
        confirmBrowserProfileWipe(dialogs, window, profileId),
      )
      if (!service.isUiAdmissionOpen) return SHUTTING_DOWN
      return isConfirmed
        ? service.wipeProfile(profileId)
        : refuse('cancelled', 'browser profile wipe cancelled')
    },
  }
}

/** Refuses a call with more or fewer arguments than its handler names. */
const exactly =
  <Args extends readonly unknown[], Answer>(handler: (from: PageContents, ...args: Args) => Answer) =>
  (from: PageContents, ...args: Args): Answer | BrowserFailure =>
    args.length === Math.max(0, handler.length - 1)
      ? handler(from, ...args)
      : refuse('invalid', 'unexpected arguments')

/**
 * Like exactly, a const below its users: browserCalls must not be called before this module has
 * been evaluated.
 */
const SHUTTING_DOWN = refuse('cancelled', 'browser UI is shutting down')

/** Where the page's surface is out of sight. */
const isParked = ({ x, y, width, height }: BrowserBounds) => [x, y, width, height].every((side) => side === 0)

async function confirmBrowserProfileWipe(
  dialogs: Pick<Dialogs, 'messageBox'>,
  window: DesktopWindow | undefined,
  profileId: string,
): Promise<boolean> {
  // A dialog that fails counts as a no, so nothing is wiped without an answer of button 1.
  try {
    const { response } = await dialogs.messageBox(window, {
      type: 'warning',
      title: 'Wipe browser profile',
      message: `Wipe browser profile “${profileId}”?`,
      detail: 'This permanently removes cookies, logins, site storage, and live pages in this profile.',
      buttons: ['Cancel', `Wipe ${profileId}`],
      defaultId: 0,
      cancelId: 0,
    })
    return response === WIPE
  } catch {
    return false
  }
}
