/*
 * Joins the shared terminal plane to the application's life. Opening first teaches the plane's
 * router to reach other hosts over SSH and to drop a line when its route changes, then hands back
 * the page's calls, the start steps, the quit steps, a check and a count of live work. Station
 * facts are read anew at each question, so a changed configuration counts without a restart.
 * Quitting begins the shutdown first and then drains, and the drain's receipt becomes the message
 * that the quit gets.
 */
import { machineOfHost, whereItRuns } from '../../shared/canvas/station-hosts.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import { subscribeRouteChanges } from '../hosts/index.ts'
import { StationRepository } from '../station/index.ts'
import { endProgramsWithCards } from './programs-of-cards.ts'
import { terminalCalls } from './terminal-calls.ts'
import { Ssh } from '../ssh/index.ts'
import { termPlane, termPlaneBlocksAppExit } from './term-plane.ts'
import { assessNativeTerminalDoctor } from './terminal-check.ts'
import { connectTerminals } from './terminal-line.ts'

/** The terminals of this station, with agents in them and without. */
export const terminals = {
  open: ({ run, messages, controlHome }: Shell<CanvasesService | Ssh | StationRepository>): OpenSubsystem => {
    const station = async () => (await run((await run(StationRepository)).configuration))?.configuration
    // A station without a configuration also yields true here, because undefined differs from the
    // one role compared.
    const servesAnother = async () => (await station())?.role !== 'command-center'
    const canvasesShown = async () => {
      const repository = await run(StationRepository)
      const head = await run(repository.projectionHead)
      // Undefined when there is no projection head yet.
      return head && (await run(repository.projectionByReference(head)))?.body
    }
    const machineOf = async (hostId: string) => {
      const machine = machineOfHost(hostId, await station())
      if (machine === undefined) throw new Error(whereItRuns(hostId))
      return machine
    }
    // Ssh is resolved inside the callback, so it is needed only once the router wants another
    // host.
    termPlane.router.reachOthers(async (hostId) => connectTerminals(await run(Ssh), hostId))
    subscribeRouteChanges((hostId) => termPlane.router.dropLine(hostId))
    return {
      calls: terminalCalls({
        messages,
        plane: termPlane,
        machineOf,
        onAttached: (bindingId) => termPlane.attached.tell(bindingId),
      }),
      start: [
        {
          name: 'terminals',
          run: async () =>
            (await run(CanvasesService)).subscribeChanges(endProgramsWithCards(termPlane.router)),
        },
        {
          name: 'terminal control',
          run: () => termPlane.start({ home: controlHome, servesAnother, canvases: canvasesShown }),
          // The quit step below calls this again; the plane keeps the first reason and ignores
          // later calls.
          onQuit: () => termPlane.beginShutdown(),
          failure: { message: '[term] control socket failed to start:' },
        },
      ],
      end: [{ name: 'terminals', beginShutdown: (reason) => termPlane.beginShutdown(reason), drain }],
      checks: [
        { name: 'terminal', run: () => assessNativeTerminalDoctor(termPlane.runningCount(), controlHome) },
      ],
      liveWork: () => ({ localTerminalSessions: termPlane.runningCount() }),
    }
  },
}

async function drain(reason: string) {
  const receipt = await termPlane.drainOnQuit(reason)
  if (receipt.clean) return undefined
  const { retainedLabels, diagnostics, control } = receipt
  // The prefix keeps the control server's labels apart from the plane's own, and the set below
  // drops repeats.
  const ofControl = control?.retainedLabels.map((label) => `control:${label}`) ?? []
  const detail =
    [...new Set([...retainedLabels, ...diagnostics, ...ofControl])].join('; ') || 'unknown resource'
  // Only retained local sessions give a message without the harmless mark; a control socket that
  // stays, for instance, is reported as harmless.
  return termPlaneBlocksAppExit(receipt)
    ? { message: `terminal plane shutdown retained ${detail}` }
    : {
        message: `[term] quit continues with non-host terminal retention (${reason}): ${detail}`,
        harmless: true,
      }
}
