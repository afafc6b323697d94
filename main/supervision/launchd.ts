/*
 * Observes and starts the application's LaunchAgent through `launchctl`. The supervisor builds the
 * target name from the user id and the bundle label, and hands the output of `print` to
 * `launchAgentState`, which compares the printed pid with this process. Doubt of any kind ends as
 * 'unknown', never as an exception.
 */
import { BUNDLE_LABEL } from '../base/product.ts'
import { runTool } from './run-tool.ts'
import type { StationSupervisorObservation, StationSupervisor } from './supervisor.ts'

const LAUNCHCTL = '/bin/launchctl'
const NO_SUCH_SERVICE = 113

export function createDarwinStationSupervisor(run = runTool, uid = process.getuid!()): StationSupervisor {
  const target = `gui/${uid}/${BUNDLE_LABEL}`
  return {
    metadata: {
      provider: 'launchd',
      displayName: 'LaunchAgent',
      serviceLabel: BUNDLE_LABEL,
      recovery: {
        title: 'Repair Orlend LaunchAgent supervision',
        detail: 'Reinstall Orlend with supervised startup enabled.',
      },
    },
    observe: async () => {
      try {
        const { code, stdout } = await run(LAUNCHCTL, ['print', target])
        if (code === NO_SUCH_SERVICE) return 'absent'
        return code === 0 ? launchAgentState(stdout, target, process.pid) : 'unknown'
      } catch {
        return 'unknown'
      }
    },
    // Without `-k`, `kickstart` does not kill an instance that already runs.
    requestHandoff: () =>
      run(LAUNCHCTL, ['kickstart', target]).then(
        ({ code }) => code === 0,
        () => false,
      ),
  }
}

/** Reads a description that is meant for people: whatever is not as expected is better not trusted. */
export function launchAgentState(
  printed: string,
  target: string,
  ownPid: number,
): StationSupervisorObservation {
  // Both ends must match, so output that was cut off is not read as a complete description.
  if (!printed.startsWith(`${target} = {\n`) || !printed.endsWith('\n}\n')) return 'unknown'
  // What belongs to parts of the service stands behind more than one tab.
  const valuesOf = (name: string) =>
    Array.from(printed.matchAll(new RegExp(`^\\t${name} = (.*)$`, 'gm')), ([, value]) => value!.trim())
  const [state, ...otherStates] = valuesOf('state')
  const [pid, ...otherPids] = valuesOf('pid')
  if (state === undefined || otherStates.length + otherPids.length > 0) return 'unknown'
  // No pid means the service is loaded but has no process; "running" without a pid contradicts
  // itself.
  if (pid === undefined) return state === 'running' ? 'unknown' : 'stopped'
  if (state !== 'running' || !/^[1-9]\d{0,9}$/.test(pid)) return 'unknown'
  return Number(pid) === ownPid ? 'current' : 'other'
}
