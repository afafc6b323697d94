/*
 * Mounts the interface kit with fixed sample data and no station or bridge behind it, so that
 * variants, tones and sizes can be compared side by side. The only state is a chosen model and an
 * open flag, both held in Gallery and passed down. Tones and variants are spelled out as lists and
 * mapped to elements, so a new one shows only after it is added to its list here.
 */
import '../ui/theme.css'
import { Pin, Settings, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { Button, IconButton } from '../ui/button.tsx'
import { Chip, Eyebrow, Kbd, StatusDot } from '../ui/captions.tsx'
import { Dropdown } from '../ui/dropdown.tsx'
import { FieldLabel, Input, Textarea } from '../ui/fields.tsx'
import { FocusSurface } from '../ui/focus-surface.tsx'
import { HelpMap, HelpMapGroup, HelpMapKeys, HelpMapPrimer, HelpMapPrimerBlock } from '../ui/help-map.tsx'
import { ActivityMark } from '../ui/marks/activity-mark.tsx'
import { HarnessMark } from '../ui/marks/harness-mark.tsx'
import { GLYPHS } from '../ui/marks/harness-marks.ts'
import { OverlayHeader } from '../ui/overlay-header.tsx'
import { Select } from '../ui/select.tsx'
import { ToolbarPill } from '../ui/toolbar-pill.tsx'
import { TooltipLayer } from '../ui/tooltip-layer.tsx'
import css from './gallery.module.css'

/**
 * One list serves the dropdown and both filled selects, so they can be compared with the same
 * content. The disabled entry stands between enabled ones, so going from Sonnet to Haiku has to
 * get past it.
 */
const MODELS = [
  { value: 'opus', label: 'Opus' },
  { value: 'sonnet', label: 'Sonnet' },
  { value: 'old', label: 'Retired', disabled: true },
  { value: 'haiku', label: 'Haiku' },
  { value: 'solo', label: 'Solo' },
]

/** Every control of the kit on one page. */
function Gallery() {
  // Shared by the dropdown, the select beside it and the one inside the panel: choosing Haiku in
  // one changes the value of the others. The select without options gets the same setter but has
  // nothing to choose.
  const [model, setModel] = useState('sonnet')
  // While this is false the panel is out of the tree, not just hidden, so its parts start anew at
  // the next opening. The chosen model survives because it is held up here.
  const [open, setOpen] = useState(false)
  // The waving marks pick their tone by position, snake with cyan up to diagonal with steel, so a
  // fifth pattern needs a fifth tone; the type assertion would hide its absence. In the harness
  // marks the id is also the React key, so an id added by hand must not be among the keys of
  // GLYPHS.
  return (
    <div className={css.page}>
      <Group name="buttons">
        {(['chrome', 'primary', 'subtle', 'danger'] as const).map((variant) => (
          <span key={variant} className={css.row}>
            <Button variant={variant}>{variant}</Button>
            <Button variant={variant} size="xs">
              {variant}
            </Button>
            <Button variant={variant} size="md">
              {variant}
            </Button>
            <Button variant={variant} disabled>
              off
            </Button>
          </span>
        ))}
        <ToolbarPill>
          <IconButton size="sm" aria-label="Pin">
            <Pin />
          </IconButton>
          <IconButton size="sm" tone="accent" aria-label="Settings">
            <Settings />
          </IconButton>
          <IconButton size="sm" tone="danger" aria-label="Delete">
            <Trash2 />
          </IconButton>
        </ToolbarPill>
      </Group>
      <Group name="captions">
        <span className={css.row}>
          {(['steel', 'cyan', 'amber', 'faint'] as const).map((tone) => (
            <Eyebrow key={tone} tone={tone}>
              {tone}
            </Eyebrow>
          ))}
          <Eyebrow size="xs">small</Eyebrow>
          <Kbd>⌘K</Kbd>
        </span>
        <span className={css.row}>
          {(['amber', 'cyan', 'crimson', 'green', 'violet', 'steel', 'dim'] as const).map((tone) => (
            <StatusDot key={tone} tone={tone} title={tone} pulse={tone === 'cyan'} />
          ))}
          {(['amber', 'cyan', 'violet', 'crimson', 'steel', 'green'] as const).map((tone) => (
            <Chip key={tone} tone={tone}>
              {tone}
            </Chip>
          ))}
        </span>
        <span className={css.row}>
          {(['snake', 'arrow-up', 'ripple', 'diagonal'] as const).map((pattern, i) => (
            <ActivityMark
              key={pattern}
              mode="wave"
              pattern={pattern}
              tone={(['cyan', 'crimson', 'amber', 'steel'] as const)[i]!}
              label={pattern}
            />
          ))}
          <ActivityMark mode="static" tone="green" label="ready" />
          <ActivityMark mode="static" tone="steel" size="inline" label="idle" />
        </span>
      </Group>
      <Group name="choices and fields">
        <Dropdown aria-label="Model" value={model} options={MODELS} onChange={setModel} uppercase />
        <Select aria-label="Model field" value={model} options={MODELS} onChange={setModel} />
        <Select aria-label="None" value="" options={[]} onChange={setModel} dense />
        <FieldLabel>
          working folder
          <Input placeholder="~/work" aria-label="Folder" />
        </FieldLabel>
        <Textarea placeholder="What should it do?" aria-label="Brief" />
      </Group>
      <Group name="harness marks">
        <span className={css.marks}>
          {[...GLYPHS.keys(), 'aider', 'zed', ''].map((id) => (
            <span key={id}>
              <HarnessMark agent={id} size={28} />
              <small>{id || 'none'}</small>
            </span>
          ))}
        </span>
      </Group>
      <Group name="help">
        <HelpMap eyebrow="canvas" title="Keys" onClose={() => undefined}>
          <HelpMapPrimer>
            <HelpMapPrimerBlock lead="Edges">say who may reach what.</HelpMapPrimerBlock>
          </HelpMapPrimer>
          <HelpMapGroup label="Move">
            <HelpMapKeys
              rows={[
                { keys: 'Space + drag', action: 'pan the canvas' },
                { keys: '⌘ + wheel', action: 'zoom' },
              ]}
            />
          </HelpMapGroup>
        </HelpMap>
      </Group>
      <Group name="panel">
        <Button onClick={() => setOpen(true)}>open panel</Button>
        {open && (
          <FocusSurface label="Review" measure="document" height="fit" onClose={() => setOpen(false)}>
            <OverlayHeader
              eyebrow="task"
              title="Port the cart totals to integer cents"
              status="claimed by Builder · 4 min"
              actions={<Button onClick={() => setOpen(false)}>Close</Button>}
            />
            <div className={css.body}>
              <Select aria-label="Inner" value={model} options={MODELS} onChange={setModel} />
              <Textarea aria-label="Answer" />
            </div>
          </FocusSurface>
        )}
      </Group>
      <TooltipLayer />
    </div>
  )
}

/**
 * Stands outside Gallery so that it stays the same component between renders. Declared inside, it
 * would be a new type each time, and React would remount its children and lose their state.
 * Hoisting lets it stand below its use.
 */
function Group({ name, children }: { name: string; children: ReactNode }) {
  return (
    <section className={css.group}>
      <Eyebrow size="xs">{name}</Eyebrow>
      {children}
    </section>
  )
}

// The element with the id root has to exist before this runs: the assertion only quiets the type
// check, and createRoot throws on null.
createRoot(document.getElementById('root')!).render(<Gallery />)
