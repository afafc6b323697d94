import { CanvasPicker } from './canvas-picker.tsx'
import { HelpButton } from './help-button.tsx'
import { FactoryPauseControl } from './play-switch.tsx'
import { SaveStatus } from './save-status.tsx'
import { SearchField } from './search-field.tsx'
import css from './top-bar.module.css'
import { usePageState } from '../app/state.ts'

interface TopBarProps {
  onOpen: (name: string) => void
  onCreate: (name: string) => void
  onDelete: (name: string) => void
}

export function TopBar(actions: TopBarProps) {
  const canvases = usePageState((state) => state.canvases)
  const canvasName = usePageState((state) => state.canvasName)
  const busy = usePageState((state) => state.canvasLoading)
  return (
    <header className={css.bar}>
      <CanvasPicker canvases={canvases} canvasName={canvasName} busy={busy} {...actions} />
      <SearchField canvasName={canvasName} />
      <SaveStatus />
      <div className={css.actions}>
        <FactoryPauseControl key={canvasName} canvasName={canvasName} />
        <HelpButton />
      </div>
    </header>
  )
}
