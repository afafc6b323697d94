/*
 * Renders the help panel of the field from constant lists: four groups are tables of keys and
 * actions, and one between them is a primer in prose. The component keeps no state and hands
 * closing on to its caller. The rows are text and bind nothing, so a gesture that changes in its
 * handler has to be changed here by hand as well.
 */
import { HelpMap, HelpMapGroup, HelpMapKeys, HelpMapPrimer, HelpMapPrimerBlock } from '../../ui/help-map.tsx'
import { LEAVE_KEY, MENU_KEY } from '../../ui/key-hint.ts'

/** How the field is read and handled. */
export function CanvasInteractionMap({ onClose }: { onClose: () => void }) {
  // The lists are constants declared further down. That works because they are read when the panel
  // renders, after the module has been evaluated; using them while it loads would throw. The
  // groups appear in the order written here.
  return (
    <HelpMap
      docked
      eyebrow="canvas protocol"
      title="interaction map"
      aria-label="Interaction help"
      closeLabel="Close interaction help"
      onClose={onClose}
    >
      <HelpMapGroup label="what to do">
        <HelpMapKeys rows={FIRST_HELP} />
      </HelpMapGroup>
      <HelpMapGroup label="without a mouse">
        <HelpMapKeys rows={KEYBOARD_HELP} />
      </HelpMapGroup>
      <HelpMapGroup label="field primer" aria-label="Field primer">
        <HelpMapPrimer>
          <HelpMapPrimerBlock lead="execution graph">
            edges carry optional criteria. Live data derives phase: <em>blocks</em> or soft <em>relates</em>.
            A generating edge stops only its connected actor agent and never relays through another edge.
            Sinks, schedulers, and geography never enter the blocked set; relates never stops work.
          </HelpMapPrimerBlock>
          <HelpMapPrimerBlock lead="factory physics">
            the canvas is a factory floor. Drawn edges mint capability (ocaps); ports attenuate; process-bind
            wields a seat. Capability (reach), phase (stoppage), and attention/occupancy are separate planes —
            selecting a node never grants power; clearing a block never mints an edge.
          </HelpMapPrimerBlock>
        </HelpMapPrimer>
      </HelpMapGroup>
      <HelpMapGroup label="pointer">
        <HelpMapKeys rows={CANVAS_HELP_POINTER} />
      </HelpMapGroup>
      <HelpMapGroup label="keys">
        <HelpMapKeys rows={CANVAS_HELP_KEYS} />
      </HelpMapGroup>
    </HelpMap>
  )
}

/** What an operator comes for, before how it all works. */
const FIRST_HELP = [
  { keys: 'Space', action: 'go to the next one who needs you' },
  { keys: 'dbl-click requests', action: 'answer what agents ask' },
  { keys: 'dbl-click tasks', action: 'write a task, or see how far they are' },
  { keys: 'dbl-click agent', action: 'open its terminal or chat' },
  {
    keys: 'drag from a ring',
    action: 'connect an agent with its tasks: the rings are on the edges of a card',
  },
  { keys: 'play · paused', action: 'at the top: agents take tasks only while it plays' },
]

/**
 * The keys for the menu and for leaving come from the shared key hints, so their names here follow
 * those. Enter takes two steps because the key handler opens a card when the focused one is
 * already the selected one; otherwise it leaves the key to the editor.
 */
const KEYBOARD_HELP = [
  { keys: 'Tab', action: 'go from card to card, and on to the bar below' },
  { keys: 'Enter', action: 'select a card · once more: open it' },
  { keys: 'arrow keys', action: 'move the selected card, or go along a row of buttons' },
  { keys: MENU_KEY, action: 'the menu of a right-click: in a region it adds items there' },
  { keys: 'Connect', action: 'in the bar below: connect the selected card with another one' },
  { keys: '/ name Enter', action: 'go to the first card that has this name' },
  { keys: LEAVE_KEY, action: 'leave a terminal or a page: all other keys are theirs' },
]

/**
 * Some rows are shorter than the rule behind them. A double-click puts the note's corner 120 to
 * the left of the pointer and 50 above it. A connection can be dropped anywhere on a card, but a
 * drop on the body of a region makes none.
 */
export const CANVAS_HELP_POINTER = [
  { keys: 'scroll', action: 'pan the field' },
  { keys: 'mid-drag', action: 'pan the field' },
  { keys: 'drag empty', action: 'rubber-band multi-select' },
  { keys: 'double-click', action: 'add a note at cursor' },
  { keys: 'right-click empty', action: 'add item menu (place at cursor)' },
  { keys: 'right-click region', action: 'add item inside the region' },
  { keys: 'drag card', action: 'move a node' },
  { keys: 'select + corners', action: 'resize a node' },
  { keys: 'drag edge handle', action: 'connect nodes (drop on a card)' },
  { keys: 'click edge', action: 'inspect edge · set criteria' },
  { keys: 'click node', action: 'select · open command card' },
  { keys: 'RMB selection', action: 'bulk: region · flags · delete' },
  { keys: 'select + RMB target', action: 'connect all → that node' },
  { keys: '⇧ RMB target', action: 'connect keep selection (fan-out)' },
  { keys: '⌥ + move', action: 'scan nearby nodes at readable scale' },
  { keys: 'minimap click', action: 'jump camera · dbl-click zoom' },
  { keys: 'add item · fit all', action: 'docked above minimap' },
]

/**
 * Deleting has an exception the row leaves out: when Tab has gone on to a card or edge that is not
 * selected, that one is meant instead of the selection.
 */
export const CANVAS_HELP_KEYS = [
  { keys: '/ · ⌘K', action: 'focus search' },
  { keys: 'Escape', action: 'close overlays / clear selection' },
  { keys: '⌘Z · ⌘⇧Z', action: 'undo · redo' },
  { keys: '⌫ · Del', action: 'delete selection' },
  { keys: '1–9', action: 'focus region slot · re-tap cycles members' },
  { keys: '⌘1–9', action: 'assign selection as region → slot' },
  { keys: 'F1 · .', action: 'cycle idle herdr workers needing you' },
]
