/*
 * Answers whether the application opens at login, and changes it, through the login items of
 * macOS. The platform is judged once, when the provider is created; elsewhere than on macOS both
 * operations give a fixed refusal. Failures come back as a result with `ok: false` instead of
 * being thrown.
 */
import type { LoginItems } from '../../platform/index.ts'
import type { LoginItemResult } from '../../shared/ipc/records/application.ts'
import { messageOf } from '../../shared/message-of.ts'

/** Whether the application opens when the user logs in. Both operations always answer. */
export interface StartupProvider {
  readonly provider: Extract<LoginItemResult, { ok: false }>['provider']
  readonly get: () => LoginItemResult
  readonly set: (openAtLogin: unknown) => LoginItemResult
}

export function createStartupProvider(
  loginItems: LoginItems,
  platform: NodeJS.Platform = process.platform,
): StartupProvider {
  if (platform === 'linux') {
    return unavailable(
      'systemd-supervision',
      'Apple Login Items are unavailable on Linux; Remotes run under systemd user supervision.',
    )
  }
  if (platform !== 'darwin') {
    return unavailable('unsupported', 'Apple Login Items are only available on macOS.')
  }

  const provider = 'apple-login-items'
  const refuse = (message: string): LoginItemResult => ({ ok: false, provider, message })
  // Reads the state again after acting, so `set` answers with what the system now reports and not
  // with what was asked for. An error from either step becomes a refusal.
  const answer = (act: () => void): LoginItemResult => {
    try {
      act()
      // Comparing with `true` below turns a missing field into false, so the four flags are
      // booleans in every successful answer.
      const state = loginItems.get()
      return {
        ok: true,
        provider,
        state: {
          openAtLogin: state.openAtLogin === true,
          openAsHidden: state.openAsHidden === true,
          wasOpenedAtLogin: state.wasOpenedAtLogin === true,
          wasOpenedAsHidden: state.wasOpenedAsHidden === true,
        },
      }
    } catch (error) {
      return refuse(messageOf(error))
    }
  }
  return Object.freeze({
    provider,
    get: () => answer(() => {}),
    // The argument is unknown, so a value such as 'true' or 1 is refused before the login items
    // are touched.
    set: (openAtLogin: unknown) =>
      typeof openAtLogin === 'boolean'
        ? answer(() => loginItems.set({ openAtLogin, openAsHidden: false }))
        : refuse('openAtLogin must be a boolean'),
  })
}

function unavailable(provider: StartupProvider['provider'], message: string): StartupProvider {
  // One function serves both operations; `set` ignores its argument here, even one that is not a
  // boolean.
  const answer = (): LoginItemResult => ({ ok: false, provider, message })
  return Object.freeze({ provider, get: answer, set: answer })
}
