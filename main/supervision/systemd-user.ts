/*
 * Observes and starts the application's systemd user unit through `systemctl`. `observe` asks for
 * a fixed set of properties, `classifySystemdShow` turns them into a state, and `isThisRun`
 * decides whether the running unit is this very run by invocation id and control group. Failures
 * on the way become 'unknown' or, for a handoff, false.
 */
import { readFileSync } from 'node:fs'
import { runTool } from './run-tool.ts'
import type { StationSupervisorObservation, StationSupervisor } from './supervisor.ts'

const SYSTEMCTL = '/usr/bin/systemctl'
const UNIT = 'orlend-remote.service'
const FOR_PROGRAMS = ['--user', '--no-pager', '--no-ask-password']
const PROPERTIES = [
  'LoadState',
  'ActiveState',
  'SubState',
  'MainPID',
  'ControlGroup',
  'InvocationID',
] as const
/**
 * Among these are the variables by which `systemctl --user` finds the user's manager.
 */
const PASSED_ON = ['HOME', 'USER', 'LOGNAME', 'XDG_RUNTIME_DIR', 'DBUS_SESSION_BUS_ADDRESS']

export const createSystemdUserStationSupervisor = (run = runTool): StationSupervisor => ({
  metadata: {
    provider: 'systemd-user',
    displayName: 'systemd user service',
    serviceLabel: UNIT,
    recovery: {
      title: 'Repair Orlend Remote supervision',
      detail: 'Install or repair the Orlend Remote user service on this host.',
    },
  },
  observe: async () => {
    try {
      const asked = PROPERTIES.map((name) => `--property=${name}`)
      // The exit code is not consulted: `show` also describes a unit that does not exist, and the
      // properties tell the cases apart.
      const { stdout } = await run(SYSTEMCTL, [...FOR_PROGRAMS, ...asked, 'show', UNIT], plainEnvironment())
      return classifySystemdShow(stdout, isThisRun)
    } catch {
      return 'unknown'
    }
  },
  requestHandoff: () =>
    run(SYSTEMCTL, [...FOR_PROGRAMS, 'start', UNIT], plainEnvironment()).then(
      ({ code }) => code === 0,
      () => false,
    ),
})

/** The one process that systemd names may be a wrapper of ours, so a run is known by its id and its group. */
export function classifySystemdShow(
  shown: string,
  isThisRun: (invocationId: string, controlGroup: string) => boolean,
): StationSupervisorObservation {
  // Splits at the first equals sign only, so `A=b=c` gives `A` and `b=c`.
  const values = new Map(shown.split('\n').map((line) => line.split(/=(.*)/s, 2) as [string, string]))
  const [load, active, sub, pid, group, id] = PROPERTIES.map((name) => values.get(name))
  // A stopped unit has an empty group and id, so these need only be present, whereas the pid must
  // be a number.
  if (!pid || !/^\d+$/.test(pid) || group === undefined || id === undefined) return 'unknown'
  const runs = Number(pid) > 0
  if (load === 'not-found') return runs ? 'unknown' : 'absent'
  if (load !== 'loaded') return 'unknown'
  if (active === 'inactive' && !runs) return 'stopped'
  if (active !== 'active' || sub !== 'running' || !runs) return 'unknown'
  return isThisRun(id, group) ? 'current' : 'other'
}

function isThisRun(invocationId: string, controlGroup: string): boolean {
  // Child processes inherit `INVOCATION_ID` even when they move to another group, so a matching id
  // is needed but not enough.
  if (invocationId === '' || invocationId !== process.env.INVOCATION_ID) return false
  // If this read throws, the `catch` in `observe` answers 'unknown'.
  return isInGroup(readFileSync('/proc/self/cgroup', 'utf8'), controlGroup)
}

/** Older machines, and containers on them, keep the groups of systemd in a list of their own. */
export const isInGroup = (ownGroups: string, controlGroup: string): boolean =>
  ownGroups.split('\n').some((line) => line.replace(/^\d+:(name=systemd)?:/, '') === controlGroup)

/**
 * Built from scratch instead of copied, with the C locale and no pager or colours. Variables that
 * are unset or empty are left out.
 */
const plainEnvironment = (): NodeJS.ProcessEnv => ({
  LANG: 'C',
  LC_ALL: 'C',
  SYSTEMD_COLORS: '0',
  SYSTEMD_PAGER: '',
  SYSTEMD_LESS: '',
  ...Object.fromEntries(PASSED_ON.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : []))),
})
