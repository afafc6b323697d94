import type { ComponentProps } from 'react'
import { IconButton } from '../ui/button.tsx'
import { classNames } from '../ui/class-names.ts'

interface PressButtonProps extends Omit<
  ComponentProps<typeof IconButton>,
  'onClick' | 'title' | 'className'
> {
  label: string
  tooltip?: string
  className?: string | false
  onPress: () => void
}

/**
 * An icon button on the field. It acts when it is pressed, so that no drag, pan or new selection begins;
 * with the keyboard it acts as any button does.
 */
export function PressButton({
  label,
  tooltip = label,
  onPress,
  className,
  children,
  ...rest
}: PressButtonProps) {
  return (
    <IconButton
      size="sm"
      aria-label={label}
      data-tooltip={tooltip}
      className={classNames('nodrag nopan', className)}
      onPointerDown={(event) => {
        event.stopPropagation()
        if (event.button !== 0) return
        event.preventDefault()
        onPress()
      }}
      onClick={(event) => {
        event.stopPropagation()
        const byKey = event.detail === 0
        if (byKey) onPress()
      }}
      onDoubleClick={(event) => event.stopPropagation()}
      {...rest}
    >
      {children}
    </IconButton>
  )
}
