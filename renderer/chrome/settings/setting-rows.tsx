/*
 * Four kinds of settings row: a switch, a choice, a text and a number. Each hands the stored value
 * and the store callback to useStored, and draws the value, change handler and outcome that come
 * back. Text and number rows also pass a typing delay and report when the field is left, since
 * their values pass through unfinished states. The frame with label, hint and outcome is the same
 * FieldRow throughout.
 */
import { Input } from '../../ui/fields.tsx'
import { Select } from '../../ui/select.tsx'
import { Toggle } from '../../ui/toggle.tsx'
import { FieldRow } from './field-row.tsx'
import css from './setting-rows.module.css'
import { useStored } from './use-stored.ts'

interface SettingProps<Value> {
  /** Also the control's accessible name. */
  label: string
  hint: string
  /** As the main process last told it. */
  value: Value
  /** Answers whether it was stored. */
  store: (value: Value) => Promise<boolean>
}

export function ToggleSetting({ label, hint, ...setting }: SettingProps<boolean>) {
  // A switch has no half-finished state, so it needs neither the typing delay nor the leave
  // handler.
  const { value, change, outcome } = useStored(setting.value, setting.store)
  return (
    <FieldRow label={label} hint={hint} outcome={outcome}>
      <Toggle aria-label={label} checked={value} onChange={({ target }) => void change(target.checked)} />
    </FieldRow>
  )
}

interface ChoiceSettingProps<Value extends string> extends SettingProps<Value> {
  options: readonly Value[]
}

/**
 * The type parameter ties options, value and store together, so a row cannot offer a text that its
 * store does not accept. The cast in the handler relies on Select handing back one of the values
 * it was given.
 */
export function ChoiceSetting<Value extends string>({
  label,
  hint,
  options,
  ...setting
}: ChoiceSettingProps<Value>) {
  const { value, change, outcome } = useStored(setting.value, setting.store)
  return (
    <FieldRow label={label} hint={hint} outcome={outcome}>
      <Select
        aria-label={label}
        value={value}
        options={options.map((option) => ({ value: option, label: option }))}
        onChange={(chosen) => void change(chosen as Value)}
      />
    </FieldRow>
  )
}

/** How long a refused text stays while its user may still be typing. */
const TYPING_MS = 1500

interface TextSettingProps extends SettingProps<string> {
  placeholder?: string
}

/**
 * Each edit goes to change at once, not only the finished text. The field is marked invalid for as
 * long as the outcome holds a refusal.
 */
export function TextSetting({ label, hint, placeholder, ...setting }: TextSettingProps) {
  const { value, change, leave, outcome } = useStored(setting.value, setting.store, TYPING_MS)
  return (
    <FieldRow label={label} hint={hint} outcome={outcome}>
      <Input
        aria-label={label}
        aria-invalid={outcome.refusal !== ''}
        placeholder={placeholder}
        spellCheck={false}
        value={value}
        onChange={({ target }) => void change(target.value)}
        onBlur={leave}
      />
    </FieldRow>
  )
}

interface NumberSettingProps extends SettingProps<number> {
  min: number
  max: number
}

/**
 * The limits are only attributes of the input, which do not stop a typed number outside them. Such
 * a number still reaches store, whose answer decides.
 */
export function NumberSetting({ label, hint, min, max, ...setting }: NumberSettingProps) {
  const storeText = async (text: string) => {
    const number = Number(text)
    // What is not a finite number counts as refused, and store is not called. Otherwise the number
    // is rounded down first: '12.7' is stored as 12.
    return Number.isFinite(number) && (await setting.store(Math.floor(number)))
  }
  // Kept as text while it is edited, so an unfinished entry can stand in the field without being
  // forced into a number. The stored 200 therefore comes in as '200'.
  const { value, change, leave, outcome } = useStored(`${setting.value}`, storeText, TYPING_MS)
  return (
    <FieldRow label={label} hint={hint} outcome={outcome}>
      <Input
        type="number"
        className={css.number}
        aria-label={label}
        aria-invalid={outcome.refusal !== ''}
        min={min}
        max={max}
        value={value}
        onChange={({ target }) => void change(target.value)}
        onBlur={leave}
      />
    </FieldRow>
  )
}
