/*
 * Draws the settings dialog: a header with reset and close, the navigation, the chosen section and
 * a footer. The parent owns the choice, which comes in as section and goes back out through
 * onSection. SECTIONS supplies the titles and BODIES the component to draw. Until the settings
 * have loaded, a placeholder stands where the component would be, so no section is drawn from
 * values that are not there yet.
 */
import { RotateCcw, Settings as SettingsMark } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ComponentType } from 'react'
import { closeSettings, forgetRefusal, resetSettings } from '../../app/settings.ts'
import { usePageState } from '../../app/state.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { AdvancedSection } from './advanced/advanced-section.tsx'
import { AudioSection } from './audio-section.tsx'
import { BrowserSection } from './browser-section.tsx'
import { HostsSection } from './hosts/hosts-section.tsx'
import { AppearanceSection, CanvasSection, KernelSection } from './plain-sections.tsx'
import { SECTIONS } from './sections.ts'
import type { SectionKey } from './sections.ts'
import css from './settings-panel.module.css'
import { StationSection } from './station-section.tsx'

interface SettingsPanelProps {
  section: SectionKey
  onSection: (section: SectionKey) => void
}

/** The operator's settings. There is no button to save them: each change is stored at once. */
export function SettingsPanel({ section, onSection }: SettingsPanelProps) {
  const loading = usePageState((state) => state.settingsLoading)
  // The find cannot miss, because SectionKey is made from the keys of this same list.
  const { label, blurb } = SECTIONS.find(({ key }) => key === section)!
  // Needs its capital letter: JSX would take a lower-case name for an HTML element.
  const Body = BODIES[section]
  // Both the content and the reset button are keyed by section. Switching therefore mounts them
  // anew, and neither half-typed text nor "section reset" carries over to the next section.
  return (
    <FocusSurface
      label="Settings"
      measure="document"
      layer="detail"
      panelClassName={css.panel}
      onClose={closeSettings}
    >
      <OverlayHeader
        eyebrow="orlend ruvoded"
        title={
          <span className={css.title}>
            <SettingsMark aria-hidden="true" />
            Settings
          </span>
        }
        actions={
          <>
            {section !== 'hosts' && <ResetButton key={section} section={section} label={label} />}
            <IconButton aria-label="Close settings" onClick={closeSettings}>
              ×
            </IconButton>
          </>
        }
      />
      <div className={css.body}>
        <nav aria-label="Settings sections" className={css.nav}>
          {SECTIONS.map((one) => (
            <button
              key={one.key}
              type="button"
              aria-current={one.key === section ? 'page' : undefined}
              onClick={() => {
                // Runs on each press, even on the section that is already open, and before the
                // parent is told of the choice.
                forgetRefusal()
                onSection(one.key)
              }}
            >
              {one.label}
              <small>{one.blurb}</small>
            </button>
          ))}
        </nav>
        <section key={section} aria-label={label} className={css.content}>
          <header>
            <h2>{label}</h2>
            <p>{blurb}</p>
          </header>
          {loading ? <p>loading…</p> : <Body />}
        </section>
      </div>
      <Footer />
    </FocusSurface>
  )
}

/**
 * The mapped type demands exactly one component for each section key. These components take no
 * props; what they need they must fetch themselves.
 */
const BODIES: { readonly [Key in SectionKey]: ComponentType } = {
  station: StationSection,
  appearance: AppearanceSection,
  canvas: CanvasSection,
  hosts: HostsSection,
  audio: AudioSection,
  kernel: KernelSection,
  browser: BrowserSection,
  advanced: AdvancedSection,
}

/**
 * How long, in milliseconds, the button reads "section reset" before it offers the reset again.
 */
const SAID_FOR_MS = 1600

interface ResetButtonProps {
  /**
   * Hosts cannot be reset from here. The check in the header narrows the section to this type, so
   * dropping it would no longer compile.
   */
  section: Exclude<SectionKey, 'hosts'>
  label: string
}

function ResetButton({ section, label }: ResetButtonProps) {
  const [isReset, setReset] = useState(false)
  // Takes the confirmation back after its time. A second successful reset meanwhile leaves isReset
  // at true, so the effect does not run again and the first timer still counts.
  useEffect(() => {
    if (!isReset) return
    const timer = setTimeout(() => setReset(false), SAID_FOR_MS)
    // Stops the timer when the button goes away, for instance because another section was chosen
    // within the 1600 ms.
    return () => clearTimeout(timer)
  }, [isReset])
  // The text changes only if resetSettings answers true; after a failed reset it still reads
  // "reset section". Its status role lets a screen reader announce the change.
  return (
    <Button
      variant="subtle"
      title={`Reset ${label} to defaults`}
      aria-label={`Reset ${label}`}
      onClick={async () => setReset(await resetSettings(section))}
    >
      <RotateCcw aria-hidden="true" className={css.mark} />
      <span role="status">{isReset ? 'section reset' : 'reset section'}</span>
    </Button>
  )
}

/** Always of one height: what is said here moves nothing. */
function Footer() {
  const version = usePageState((state) => state.settings.version)
  // Shared by all sections, since the rows do not write it themselves. While it is empty, only the
  // version line is drawn.
  const error = usePageState((state) => state.settingsError)
  return (
    <footer className={css.footer}>
      {error && (
        <p role="alert" title={error}>
          {error}
        </p>
      )}
      <small>settings v{version} · ~/.orlend/state/orlend.db</small>
    </footer>
  )
}
