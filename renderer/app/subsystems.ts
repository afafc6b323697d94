import { webPages } from '../browser/subsystem.tsx'
import { canvas } from '../canvas/subsystem.tsx'
import { chats } from '../chat/subsystem.tsx'
import { stationBar } from '../chrome/subsystem.tsx'
import { herdrPanes } from '../herdr/subsystem.tsx'
import { workbench } from '../work/subsystem.ts'
import { terminals } from '../work/terminal/subsystem.tsx'
import type { PageSubsystem } from './subsystem.ts'

/** All parts of the page. Where they meet, the later ones lie on top and get the keys first. */
export const subsystems: readonly PageSubsystem[] = [
  canvas,
  stationBar,
  terminals,
  webPages,
  herdrPanes,
  chats,
  workbench,
]
