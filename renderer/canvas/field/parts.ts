import type { ComponentType } from 'react'
import type { Point } from '../../app/canvas/placement.ts'
import type { CommandBarProps } from '../card-contract.ts'
import { PlainBar } from './plain-bar.tsx'

/** What the field mounts or opens and others make. Each puts its own here. */
export const parts: {
  /** Under the field. */
  readonly CommandBar: ComponentType<CommandBarProps>
  /** Makes a node at this field position when the operator has picked a pane. */
  openHerdrWizard?: (at: Point) => void
} = {
  CommandBar: PlainBar,
}
