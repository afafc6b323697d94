/*
 * A button that shows the chosen option, and a listbox drawn into the body through a portal.
 * Opening goes in steps: show sets the highlight and open, a layout effect measures the trigger
 * into box, the menu is rendered once box is there, and a further effect focuses it. The focus
 * then stays on the menu as a whole, and aria-activedescendant names the highlighted option. The
 * value belongs to the parent: commit reports a choice through onChange and closes.
 */
import { Check, ChevronDown } from 'lucide-react'
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import type { KeyboardEvent } from 'react'
import { createPortal } from 'react-dom'
import { classNames } from './class-names.ts'
import {
  enabledIndexes,
  findByPrefix,
  firstHighlight,
  moveHighlight,
  placeMenu,
  typeAhead,
} from './dropdown-model.ts'
import type { DropdownOption, MenuBox } from './dropdown-model.ts'
import css from './dropdown.module.css'
import { keepInPlace } from './keep-in-place.ts'

export interface DropdownProps {
  value: string
  options: readonly DropdownOption[]
  /**
   * Also called when the option that is already the value is chosen again.
   */
  onChange: (value: string) => void
  disabled?: boolean
  'aria-label'?: string
  'aria-busy'?: boolean
  title?: string
  placeholder?: string
  /**
   * Stands in the menu of an empty list, and on the trigger in place of the placeholder.
   */
  emptyLabel?: string
  className?: string
  triggerClassName?: string
  menuClassName?: string
  uppercase?: boolean
  align?: 'start' | 'end'
}

export function Dropdown({
  value,
  options,
  onChange,
  disabled = false,
  title,
  placeholder = 'select…',
  emptyLabel = 'no options',
  className,
  triggerClassName,
  menuClassName,
  uppercase = false,
  align = 'start',
  ...aria
}: DropdownProps) {
  const [open, setOpen] = useState(false)
  const [box, setBox] = useState<MenuBox>()
  const [highlight, setHighlight] = useState(0)
  // A ref, since the typed letters are not drawn and need no render of their own.
  const typed = useRef({ text: '', at: 0 })
  const wrapper = useRef<HTMLDivElement>(null)
  const trigger = useRef<HTMLButtonElement>(null)
  const menu = useRef<HTMLDivElement>(null)
  const listId = useId()
  const optionId = (index: number) => `${listId}-opt-${index}`
  // A value that matches no option leaves this undefined, and the trigger shows the placeholder or
  // emptyLabel.
  const selected = options.find((option) => option.value === value)

  const show = () => {
    if (disabled) return
    setHighlight(firstHighlight(options, value))
    setOpen(true)
  }
  // Clearing box makes measured false again. Without that the next opening would start at the old
  // position, and the effect that focuses the menu would not run.
  const close = () => {
    setOpen(false)
    setBox(undefined)
  }
  // The focused menu is about to leave the page, so the trigger takes the focus back and the
  // keyboard goes on from there.
  const closeAndReturn = () => {
    close()
    trigger.current?.focus()
  }
  const commit = (index: number) => {
    const option = options[index]
    // The highlight can rest on a disabled option, or on none in an empty list; Enter then does
    // nothing and the menu stays open.
    if (!option || option.disabled) return
    onChange(option.value)
    closeAndReturn()
  }

  // A layout effect, so that the box can be set before the browser paints. What keepInPlace
  // returns serves as the cleanup.
  useLayoutEffect(() => {
    if (open)
      return keepInPlace(() => setBox(placeMenu(trigger.current!.getBoundingClientRect(), window, align)))
  }, [open, align, options.length])

  useEffect(() => {
    if (!open) return
    const onPointerDown = (event: PointerEvent) => {
      const target = event.target as Node
      // The portal puts the menu outside the wrapper in the document, so both are asked. A press
      // elsewhere closes without returning the focus, which would take it from what was pressed.
      if (!wrapper.current?.contains(target) && !menu.current?.contains(target)) close()
    }
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      // Capturing on the window comes before listeners on the document, such as the one of
      // PopOver. Stopping the event there lets one Escape close the menu and leave the form around
      // it open.
      event.stopImmediatePropagation()
      closeAndReturn()
    }
    window.addEventListener('pointerdown', onPointerDown, true)
    window.addEventListener('keydown', onKeyDown, true)
    return () => {
      window.removeEventListener('pointerdown', onPointerDown, true)
      window.removeEventListener('keydown', onKeyDown, true)
    }
  }, [open])

  // A boolean and not the box itself, so that placing an open menu again does not focus it again.
  const measured = box !== undefined
  useLayoutEffect(() => {
    // The menu is placed already; scrolling the page to it would move the trigger away.
    if (measured) menu.current?.focus({ preventScroll: true })
  }, [measured])
  useLayoutEffect(() => {
    if (measured)
      menu.current?.querySelector(`[data-index="${highlight}"]`)?.scrollIntoView({ block: 'nearest' })
  }, [measured, highlight])

  const onTriggerKey = (event: KeyboardEvent) => {
    if (disabled || !['ArrowDown', 'ArrowUp', 'Enter', ' '].includes(event.key)) return
    // Otherwise Enter would click the button as well, and onClick would toggle the menu that this
    // key has just handled.
    event.preventDefault()
    if (!open) show()
    else if (event.key === 'ArrowDown') setHighlight(moveHighlight(options, highlight, 1))
    else if (event.key === 'ArrowUp') setHighlight(moveHighlight(options, highlight, -1))
    else commit(highlight)
  }

  const onMenuKey = (event: KeyboardEvent) => {
    const enabled = enabledIndexes(options)
    const actions: Record<string, () => void> = {
      ArrowDown: () => setHighlight(moveHighlight(options, highlight, 1)),
      ArrowUp: () => setHighlight(moveHighlight(options, highlight, -1)),
      // With no enabled option, Home and End leave the highlight where it is.
      Home: () => setHighlight(enabled[0] ?? highlight),
      End: () => setHighlight(enabled.at(-1) ?? highlight),
      Enter: () => commit(highlight),
      ' ': () => commit(highlight),
    }
    const action = actions[event.key]
    if (action) {
      event.preventDefault()
      action()
    } else if (event.key === 'Tab') {
      // The menu stands at the end of the body: focus moves on from the trigger, not from there.
      trigger.current?.focus()
      close()
    } else if (event.key.length === 1 && !event.metaKey && !event.ctrlKey && !event.altKey) {
      // Keys with a name of one character are taken as text. Space is among the actions above, so
      // it commits and never becomes part of the search.
      typed.current = typeAhead(typed.current, event.key, event.timeStamp)
      setHighlight(findByPrefix(options, highlight, typed.current.text))
    }
  }

  // A mouse press on an option is cancelled so that the focus stays on the menu until the click
  // commits. When the menu opens upwards, edge is its bottom: top is set to it, and the translate
  // of -100% lifts the menu by its own height, which need not be known beforehand.
  return (
    <div ref={wrapper} className={classNames(css.wrapper, className)}>
      <button
        ref={trigger}
        type="button"
        className={classNames(css.trigger, uppercase && css.uppercase, triggerClassName)}
        disabled={disabled}
        title={title}
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        {...aria}
        onClick={() => (open ? close() : show())}
        onKeyDown={onTriggerKey}
      >
        <span className={classNames(css.value, !selected && css.placeholder)}>
          {selected?.label ?? (options.length === 0 ? emptyLabel : placeholder)}
        </span>
        <ChevronDown className={css.chevron} aria-hidden="true" />
      </button>
      {open &&
        box &&
        createPortal(
          <div
            ref={menu}
            id={listId}
            role="listbox"
            tabIndex={-1}
            aria-label={aria['aria-label']}
            aria-activedescendant={options[highlight] ? optionId(highlight) : undefined}
            className={classNames(css.menu, uppercase && css.uppercase, 'nokey', menuClassName)}
            style={{
              left: box.left,
              top: box.edge,
              minWidth: box.minWidth,
              maxWidth: `min(420px, calc(100vw - ${box.left + 8}px))`,
              maxHeight: box.maxHeight,
              translate: box.above ? '0 -100%' : undefined,
            }}
            onKeyDown={onMenuKey}
          >
            {options.length === 0 && <div className={css.empty}>{emptyLabel}</div>}
            {options.map((option, index) => (
              <div
                key={option.value || `empty-${index}`}
                id={optionId(index)}
                role="option"
                data-index={index}
                data-highlighted={(index === highlight && !option.disabled) || undefined}
                aria-selected={option.value === value}
                aria-disabled={option.disabled || undefined}
                className={css.option}
                onPointerMove={() => !option.disabled && setHighlight(index)}
                onMouseDown={(event) => event.preventDefault()}
                onClick={() => commit(index)}
              >
                <Check className={css.check} aria-hidden="true" />
                <span className={css.value}>
                  {option.label}
                  {option.detail && <small className={css.detail}>{option.detail}</small>}
                </span>
              </div>
            ))}
          </div>,
          document.body,
        )}
    </div>
  )
}
