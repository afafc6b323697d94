/*
 * Shows a card's action button and, while the board's state names this task as the one with the
 * open menu, the menu below it. The menu is a native popover that places itself and takes the
 * focus when it mounts. Choosing a row, or pressing Escape or Tab, hands the focus back to the
 * button and then clears the state, which unmounts the menu.
 */
import { Ellipsis } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import type { KeyboardEvent, SyntheticEvent } from 'react'
import { isTerminalTaskState } from '../../../shared/work/task-states.ts'
import type { Task } from '../../../shared/work/types.ts'
import { IconButton } from '../../ui/button.tsx'
import { movesFrom } from '../items/lanes.ts'
import type { TaskMove } from '../items/lanes.ts'
import { useBoard, useBoardState, useIsPending } from './board.ts'
import css from './task-actions-menu.module.css'

/**
 * The menu is not measured: these assumed sizes keep it inside the window, so they have to follow
 * the stylesheet and the number of rows.
 */
const WIDTH = 224
const HEIGHT = 240
const MARGIN = 8

/** Everything that can be done with a card by dragging it, and more. */
export function TaskActionsMenu({ task, title }: { task: Task; title: string }) {
  const { state$ } = useBoard()
  const isOpen = useBoardState(({ menuTaskId }) => menuTaskId === task.id)
  return (
    <span className={css.holder} onClick={stop} onPointerDown={stop}>
      <IconButton
        size="sm"
        className={css.trigger}
        aria-label={`Actions for ${title}`}
        data-tooltip="Task actions"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => state$.setState({ menuTaskId: isOpen ? undefined : task.id })}
      >
        <Ellipsis />
      </IconButton>
      {isOpen && <Menu task={task} title={title} />}
    </span>
  )
}

function Menu({ task, title }: { task: Task; title: string }) {
  const { state$, transitionTask } = useBoard()
  const isPending = useIsPending(task.id)
  // The browser also closes an auto popover by itself, and its toggle event ends here. By then
  // another card's menu may be open, so the state is cleared only if it still names this task.
  const close = () =>
    state$.setState(({ menuTaskId }) => (menuTaskId === task.id ? { menuTaskId: undefined } : {}))
  const menu = useRef<HTMLDivElement>(null)
  // The button is found through the menu element, so the focus has to move before the state change
  // removes the menu.
  const leave = () => {
    triggerOf(menu.current!).focus()
    close()
  }
  useLayoutEffect(() => showBelow(menu.current!), [])
  const moves = movesFrom(task.state)
  // Moves that end a task are listed apart, below a line; without such moves the line is left out.
  const ends = moves.filter(({ state }) => isTerminalTaskState(state))
  const goesOn = moves.filter((one) => !ends.includes(one))
  const row = (label: string, act: () => void, isDisabled = false) => (
    <button
      key={label}
      type="button"
      role="menuitem"
      className={css.row}
      disabled={isDisabled}
      onClick={() => {
        // Leaving comes first, so an action that moves the focus elsewhere has the last word.
        leave()
        act()
      }}
    >
      {label}
    </button>
  )
  // While a change of this task is pending its moves are disabled, but the title can still be
  // edited.
  const move = ({ label, state }: TaskMove) => row(label, () => void transitionTask(task, state), isPending)
  return (
    <div
      ref={menu}
      popover="auto"
      role="menu"
      aria-label={`Actions for ${title}`}
      className={css.menu}
      onToggle={({ newState }) => newState === 'closed' && close()}
      onKeyDown={(event) => {
        if (event.key === 'Escape' || event.key === 'Tab') {
          event.preventDefault()
          leave()
        } else moveFocus(event)
      }}
    >
      {row('Edit title', () => state$.setState({ editingTaskId: task.id }))}
      {goesOn.map(move)}
      {ends.length > 0 && <hr className={css.line} />}
      {ends.map(move)}
    </div>
  )
}

/**
 * Relies on the button standing directly before the menu in the holder.
 */
const triggerOf = (menu: HTMLElement) => menu.previousElementSibling as HTMLElement

function showBelow(menu: HTMLElement): void {
  const { bottom, right } = triggerOf(menu).getBoundingClientRect()
  // In a window 800 high, a button ending at 700 would put the menu at 706; it is held at 800 -
  // 240 = 560.
  menu.style.top = `${Math.min(bottom + 6, window.innerHeight - HEIGHT)}px`
  // The right edges line up where there is room. A button ending at 150 gives 150 - 224 = -74,
  // which becomes the margin of 8.
  menu.style.left = `${Math.max(MARGIN, Math.min(right - WIDTH, window.innerWidth - WIDTH - MARGIN))}px`
  menu.showPopover()
  menu.querySelector('button')!.focus()
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step) return
  event.preventDefault()
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('button:enabled')]
  const current = rows.findIndex((one) => one === document.activeElement)
  // The ends meet: up from the first row gives -1, which `at` reads as the last row, and down from
  // the last gives 0.
  rows.at((current + step) % rows.length)!.focus()
}

/** The card beneath neither opens nor moves. */
const stop = (event: SyntheticEvent) => event.stopPropagation()
