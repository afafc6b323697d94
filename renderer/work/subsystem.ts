import type { PageSubsystem } from '../app/subsystem.ts'
import { WorkFocusShell } from './work-focus-shell.tsx'
import { WorkSurfaceDock } from './work-surface-dock.tsx'

/** Shows the open work surfaces, over the field and beside it. */
export const workbench: PageSubsystem = {
  name: 'work surfaces',
  places: { stage: WorkFocusShell, dock: WorkSurfaceDock },
}
