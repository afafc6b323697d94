import { webPages } from '../browser/subsystem.tsx'
import { canvas } from '../canvas/subsystem.tsx'
import { chats } from '../chat/subsystem.tsx'
import { stationBar } from '../chrome/subsystem.tsx'
import { demo } from '../demo/subsystem.tsx'
import { fleet } from '../fleet/subsystem.tsx'
import { herdrPanes } from '../herdr/subsystem.tsx'
import { commandBar } from '../inspector/subsystem.tsx'
import { artifacts } from '../work/artifacts/subsystem.tsx'
import { requests } from '../work/requests/subsystem.tsx'
import { workbench } from '../work/subsystem.ts'
import { tasks } from '../work/tasks/subsystem.tsx'
import { terminals } from '../work/terminal/subsystem.tsx'
import type { PageSubsystem } from './subsystem.ts'

/** All parts of the page. Where they meet, the later ones lie on top and get the keys first. */
export const subsystems: readonly PageSubsystem[] = [
  canvas,
  stationBar,
  fleet,
  commandBar,
  terminals,
  tasks,
  requests,
  artifacts,
  webPages,
  herdrPanes,
  chats,
  workbench,
  demo,
]
