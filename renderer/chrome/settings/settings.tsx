/*
 * Shows the settings dialog while the page state says it is open, and remembers which section was
 * chosen.
 */
import { useState } from 'react'
import { later } from '../../app/later.tsx'
import { usePageState } from '../../app/state.ts'
import type { SectionKey } from './sections.ts'

/**
 * The panel and the sections it imports are loaded through this dynamic import rather than with
 * the page.
 */
const SettingsPanel = later(async () => (await import('./settings-panel.tsx')).SettingsPanel)

/** The dialog opens on the section that was last seen. */
export function Settings() {
  const isOpen = usePageState((state) => state.settingsOpen)
  // Kept here and not in the panel, which is unmounted on closing and would forget it. The first
  // opening shows 'appearance'.
  const [section, setSection] = useState<SectionKey>('appearance')
  return isOpen && <SettingsPanel section={section} onSection={setSection} />
}
