/*
 * Checks supervision without touching a real service manager. The parsers get texts built by
 * `printed` and `shown`, the supervisors get fake tools, and `ensureSupervised` gets a fake
 * application that logs the order of its calls. The last table joins the probe and the assessment,
 * so it covers the mapping from observation to status as a whole.
 */
import { expect, test, vi } from 'vitest'
import { ensureSupervised } from './ensure-supervised.ts'
import { launchAgentState, createDarwinStationSupervisor } from './launchd.ts'
import { assessSupervisedRuntime, probeSupervisedRuntime } from './supervised-runtime.ts'
import { loadStationSupervisor } from './load-supervisor.ts'
import type { StationSupervisorObservation } from './supervisor.ts'
import { createSystemdUserStationSupervisor, classifySystemdShow, isInGroup } from './systemd-user.ts'

const target = 'gui/501/brannoc.orlendcommand'
/**
 * The nested endpoint has its own `state` and `pid` behind three tabs. A parser that ignored the
 * depth would find two states and answer 'unknown' in each of the valid cases.
 */
const printed = (state: string) => `${target} = {
	active count = 1
	path = /Users/ada/Library/LaunchAgents/brannoc.orlendcommand.plist
	type = LaunchAgent
${state}
	program = /Applications/Orlend Ruvoded.app/Contents/MacOS/Orlend Ruvoded
	arguments = {
		/Applications/Orlend Ruvoded.app/Contents/MacOS/Orlend Ruvoded
	}

	endpoints = {
		"brannoc.orlendcommand" = {
			state = active
			pid = 7
		}
	}
	properties = runatload | inferred program
}
`

// The own pid is 4242, so 4242 gives 'current' and 99 gives 'other'. A repeated state, a pid of 0
// and a pid beside "waiting" are all contradictions. `slice(0, -4)` takes off the closing brace,
// which imitates output that was cut short.
test.each([
  [printed('\tstate = running\n\tpid = 4242'), 'current'],
  [printed('\tstate = running\n\tpid = 99'), 'other'],
  [printed('\tstate = not running'), 'stopped'],
  [printed('\tstate = running'), 'unknown'],
  [printed('\tstate = waiting\n\tpid = 4242'), 'unknown'],
  [printed('\tstate = running\n\tstate = waiting'), 'unknown'],
  [printed('\tstate = running\n\tpid = 0'), 'unknown'],
  [printed('\tstate = not running').slice(0, -4), 'unknown'],
  ['Bad request.\n', 'unknown'],
])('launchctl prints %#', (text, state) => {
  expect(launchAgentState(text, target, 4242)).toBe(state)
})

/**
 * The defaults describe a unit that is loaded and not running; each case overrides only what
 * matters to it.
 */
const shown = (values: Record<string, string | number>) =>
  Object.entries({
    MainPID: 0,
    LoadState: 'loaded',
    ActiveState: 'inactive',
    SubState: 'dead',
    ControlGroup: '',
    InvocationID: '',
    ...values,
  })
    .map(([name, value]) => `${name}=${value}\n`)
    .join('')
const running = {
  MainPID: 812,
  ActiveState: 'active',
  SubState: 'running',
  ControlGroup: '/user.slice/user-1000.slice/user@1000.service/app.slice/orlend-remote.service',
  InvocationID: 'c0ffee00c0ffee00c0ffee00c0ffee00',
}

// Another invocation id turns the same running unit into 'other'. "activating" gives 'unknown'
// even with a main pid, and the bus error has no `MainPID` at all, so it fails the first check.
test.each([
  [shown({ LoadState: 'not-found' }), 'absent'],
  [shown({}), 'stopped'],
  [shown(running), 'current'],
  [shown({ ...running, InvocationID: 'another' }), 'other'],
  [shown({ ...running, ActiveState: 'activating', SubState: 'start' }), 'unknown'],
  [shown({ LoadState: 'masked' }), 'unknown'],
  ['Failed to connect to bus: No medium found\n', 'unknown'],
])('systemctl shows %#', (text, state) => {
  expect(classifySystemdShow(text, (id) => id === running.InvocationID)).toBe(state)
})

// The first case is the single-hierarchy form and the second the older named list. In the third
// the path matches under the `pids` controller only, which does not count.
test.each([
  [`0::${running.ControlGroup}\n`, true],
  [`9:name=systemd:${running.ControlGroup}\n8:pids:/\n0::/\n`, true],
  [`8:pids:${running.ControlGroup}\n0::/user.slice/user-1000.slice/session-3.scope\n`, false],
])('a run knows whether it is in the group of the service, %#', (ownGroups, isIn) => {
  expect(isInGroup(ownGroups, running.ControlGroup)).toBe(isIn)
})

// A rejected run stands for a tool that could not be started. Of the exit codes only 113 means
// 'absent'; with code 1 the service may still exist, so the answer stays 'unknown'.
test('a tool that is missing or refuses tells nothing; only launchd has a status for what it does not know', async () => {
  const missing = () => Promise.reject(new Error('spawn ENOENT'))
  const ending = (code: number) => async () => ({ code, stdout: '', stderr: 'Could not find service' })
  expect(await createDarwinStationSupervisor(missing, 501).observe()).toBe('unknown')
  expect(await createDarwinStationSupervisor(ending(113), 501).observe()).toBe('absent')
  expect(await createDarwinStationSupervisor(ending(1), 501).observe()).toBe('unknown')
  expect(await createSystemdUserStationSupervisor(missing).observe()).toBe('unknown')
  expect(await createSystemdUserStationSupervisor(missing).requestHandoff()).toBe(false)
})

// Any platform other than macOS and Linux falls through to the standalone supervisor, which has no
// service label.
test.each([
  ['darwin', 'LaunchAgent', 'brannoc.orlendcommand'],
  ['linux', 'systemd user service', 'orlend-remote.service'],
  ['freebsd', 'Standalone', undefined],
] as const)('on %s the application is known to the system as "%s", %s', (platform, displayName, label) => {
  const { metadata } = loadStationSupervisor(platform)
  expect([metadata.displayName, metadata.serviceLabel]).toEqual([displayName, label])
})

// The first three states must not touch the lock. In the others it has to be released before the
// service is started, since the new process needs it. After a failed start it is taken back, and
// if another process holds it by then, this one quits.
test.each([
  { state: 'absent', goesOn: true, asked: [] },
  { state: 'unknown', goesOn: true, asked: [] },
  { state: 'current', goesOn: true, asked: [] },
  { state: 'stopped', starts: true, goesOn: false, asked: ['unlock', 'start', 'exit launchd-handoff'] },
  { state: 'other', starts: false, goesOn: true, asked: ['unlock', 'start', 'lock'] },
  { state: 'other', starts: false, isTaken: true, goesOn: false, asked: ['unlock', 'start', 'lock', 'quit'] },
] as const)('a start with the service $state', async (given) => {
  // The spy outlives a single case, so it is reset to forget the calls of the case before.
  const said = vi
    .spyOn(console, 'error')
    .mockReset()
    .mockImplementation(() => {})
  const asked: string[] = []
  const log = (what: string) => void asked.push(what)
  const goesOn = await ensureSupervised({
    app: {
      releaseSingleInstanceLock: () => log('unlock'),
      requestSingleInstanceLock: () => {
        log('lock')
        // Only the row with `isTaken` fails to get the lock back.
        return !('isTaken' in given)
      },
      quit: () => log('quit'),
    },
    // It rejects to show that the settings are read for systemd only; a call here would not be
    // needed under launchd.
    station: () => Promise.reject(new Error('not asked for on macOS')),
    exit: async (reason) => log(`exit ${reason}`),
    supervisor: {
      metadata: loadStationSupervisor('darwin').metadata,
      observe: async () => given.state,
      requestHandoff: async () => {
        log('start')
        return 'starts' in given && given.starts === true
      },
    },
  })
  expect({ goesOn, asked }).toEqual({ goesOn: given.goesOn, asked: given.asked })
  const advice = 'Repair Orlend LaunchAgent supervision: Reinstall Orlend with supervised startup enabled.'
  // A log that ends in 'lock' means the handoff failed and the lock came back, the one path that
  // goes on unsupervised and prints the advice.
  expect(said.mock.calls.flat().includes(advice)).toBe(asked.at(-1) === 'lock')
})

// 'other' with the preference off is not aligned yet still 'ok', because only an unmet wish for
// supervision warns.
test.each([
  [true, 'unknown', { aligned: false, status: 'warning' }],
  [false, 'unknown', { aligned: true, status: 'ok' }],
  [true, 'current', { aligned: true, status: 'ok' }],
  [false, 'other', { aligned: false, status: 'ok' }],
  [true, 'absent', { aligned: false, status: 'warning' }],
  [false, 'stopped', { aligned: true, status: 'ok' }],
] as const)('preferred: %s, service %s', async (supervisedPreferred, state, expected) => {
  const supervisedInstalled = await probeSupervisedRuntime({
    observe: async (): Promise<StationSupervisorObservation> => state,
  })
  const given = { role: 'remote', hostId: 'box', supervisedPreferred, supervisedInstalled } as const
  expect(assessSupervisedRuntime(given)).toMatchObject(expected)
})
