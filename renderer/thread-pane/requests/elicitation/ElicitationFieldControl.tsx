/*
 * Draws one field of a tool's form and reports edits upward. `ElicitationFieldControl` picks a
 * control by the field's type, then by whether it has choices, and adds a hint line built from the
 * schema's limits. The controls get the value as a prop and hand back a complete new one through
 * `onChange` or `onChoice`, so the form owns the answer. The only state kept here is the flag in
 * `SingleChoice` that tells typed text from a chosen option. Validity comes from
 * `isElicitationValueValid`, the same check the form uses before it moves on or submits.
 */
import { Input } from '@heroui/react/input'
import { type FormEvent, useState } from 'react'
import { msg, t } from '../../../frame/text/t.ts'
import { CustomValuesEditor } from '../formKit/CustomValuesEditor.tsx'
import {
  OPTION_ROW_CLASS,
  OPTION_ROWS_CLASS,
  QuestionOptionList,
  QuestionOptionMarker,
} from '../formKit/QuestionOptionList.tsx'
import { toggled } from '../formKit/toggled.ts'
import {
  type ElicitationField,
  type ElicitationValue,
  isChoice,
  isElicitationValueValid,
  isEmptyValue,
} from './elicitationFields.ts'

type Props = {
  formId: string
  field: ElicitationField
  value: ElicitationValue
  isDisabled: boolean
  onChange: (value: ElicitationValue) => void
  /** Text that hasn't been added to the chosen values yet. */
  typed: string
  /** Typed text that was replaced when the user chose an option. */
  replaced?: string | undefined
  onType: (text: string) => void
  /** Called for a single choice, after which the form moves on. */
  onChoice: (value: string, submits: boolean) => void
}

/**
 * `hintId` ties an input to the hint paragraph below it, and `isInvalid` stays false while the
 * field is empty.
 */
type ControlProps = Props & { hintId: string; isInvalid: boolean }

export function ElicitationFieldControl(props: Props) {
  const { formId, field, value } = props
  const hintId = `${formId}-${field.key}-error`
  // An empty required field fails `isElicitationValueValid` too, but it shows no error here, so an
  // untouched form doesn't open in red. The form still holds the user back on that step. NaN from
  // `NumberInput` isn't empty, so it does show the error.
  const isInvalid = !isEmptyValue(value) && !isElicitationValueValid(field, value)
  const hint = limitsOf(field).join(' · ')
  // A type without an entry in `CONTROLS`, such as `string` or no type at all, falls through to
  // the choices. An `array` without choices still gets `MultipleChoice`, which then offers its
  // editor for own values.
  const Control = CONTROLS[field.type ?? ''] ?? (field.choices.length > 0 ? SingleChoice : TextInput)
  return (
    <div
      role="group"
      data-question-step
      aria-label={field.label}
      aria-describedby={hintId}
      className="flex flex-col gap-1"
    >
      <Control {...props} hintId={hintId} isInvalid={isInvalid} />
      <p id={hintId} hidden={!hint && !isInvalid} className="pl-6 wrap-anywhere text-muted">
        {hint} {isInvalid && <span className="text-danger">{t("This value isn't valid.")}</span>}
      </p>
    </div>
  )
}

const CONTROLS: Partial<Record<string, typeof TextInput>> = {
  boolean: Checkbox,
  integer: NumberInput,
  number: NumberInput,
  array: MultipleChoice,
}

const FORMAT_NAMES = new Map([
  ['email', msg('Email address')],
  ['uri', msg('Web address')],
  ['date', msg('Date')],
  ['date-time', msg('Date and time')],
])

function limitsOf({
  minimum,
  maximum,
  minLength,
  maxLength,
  minItems,
  maxItems,
  format = '',
  pattern,
}: ElicitationField) {
  // The limits are compared with `undefined`, so a minimum of 0 still gets a hint. An unknown
  // format has no name and drops out in `filter(Boolean)`, as does a missing pattern. With
  // `minLength` 2 and `maxLength` 5, the joined hint reads "At least 2 characters · At most 5
  // characters".
  const formatName = FORMAT_NAMES.get(format)
  return [
    minimum !== undefined && t('At least {minimum}', { minimum }),
    maximum !== undefined && t('At most {maximum}', { maximum }),
    minLength !== undefined &&
      t('{count, plural, one {At least # character} other {At least # characters}}', { count: minLength }),
    maxLength !== undefined &&
      t('{count, plural, one {At most # character} other {At most # characters}}', { count: maxLength }),
    minItems !== undefined && t('Choose at least {count}', { count: minItems }),
    maxItems !== undefined && t('Choose at most {count}', { count: maxItems }),
    formatName && t(formatName),
    pattern,
  ].filter(Boolean)
}

/**
 * Only `true` counts as ticked, so an optional field that starts as an empty string looks the same
 * as one set to `false`. Unticking reports `false`, not an empty string, so from then on the field
 * counts as answered. The invisible input covers the whole row and takes its clicks and focus.
 */
function Checkbox({ field, value, isDisabled, onChange }: ControlProps) {
  return (
    <div className={OPTION_ROWS_CLASS}>
      <label className={`${OPTION_ROW_CLASS} relative hover:bg-default-soft has-focus-visible:outline-2`}>
        <input
          type="checkbox"
          data-question-option
          aria-label={field.label}
          className="absolute inset-0 size-full opacity-0"
          disabled={isDisabled}
          checked={value === true}
          onChange={(event) => onChange(event.target.checked)}
        />
        <QuestionOptionMarker isActive={value === true}>1</QuestionOptionMarker>
        {t('Yes')}
      </label>
    </div>
  )
}

const inputProps = ({ field, hintId, isInvalid, isDisabled }: ControlProps) => ({
  'aria-label': field.label,
  'aria-describedby': hintId,
  'aria-invalid': isInvalid,
  required: field.isRequired,
  disabled: isDisabled,
  fullWidth: true,
})

/**
 * The input reads `value` only when it mounts. Later changes to the prop don't reach the screen,
 * so each field needs its own instance, which the form ensures by using the field's key as the
 * React key.
 */
function NumberInput(props: ControlProps) {
  const { field, value, onChange } = props
  // For text that isn't a number, the browser only reports `badInput`. It must not count as an empty field.
  const read = ({ currentTarget: { value: text, validity } }: FormEvent<HTMLInputElement>) =>
    onChange(validity.badInput ? NaN : text.trim() === '' ? '' : Number(text))
  return (
    <div className="pl-6">
      <Input
        {...inputProps(props)}
        type="number"
        min={field.minimum}
        max={field.maximum}
        step={field.type === 'integer' ? 1 : 'any'}
        // Uncontrolled while the user types, because text such as "1." or "-" isn't a number yet.
        defaultValue={typeof value === 'number' ? value : ''}
        onInput={read}
      />
    </div>
  )
}

function TextInput(props: ControlProps) {
  const { placeholder, minLength, maxLength } = props.field
  return (
    <div className="pl-6">
      <Input
        {...inputProps(props)}
        {...{ placeholder, minLength, maxLength }}
        autoComplete="off"
        value={String(props.value)}
        onChange={(event) => props.onChange(event.target.value)}
      />
    </div>
  )
}

const listProps = ({ field, hintId, isInvalid, isDisabled }: ControlProps) => ({
  label: field.label,
  options: field.choices,
  describedBy: hintId,
  isRequired: field.isRequired,
  isInvalid,
  isDisabled,
})

function MultipleChoice(props: ControlProps) {
  const { field, value, typed, isDisabled, onChange } = props
  // The value is an empty string until something is chosen, and only a list has the type `object`.
  const chosen = typeof value === 'object' ? value : []
  // Splits the chosen values into listed options and the user's own. With the choices a and b and
  // the value [a, x], the editor gets only [x]. When it reports [x, y], the two parts are joined
  // again as [a, x, y], and the Set drops an own value that equals a chosen option. The limit
  // counts both parts together.
  const listed = chosen.filter((each) => isChoice(field, each))
  return (
    <>
      <QuestionOptionList
        {...listProps(props)}
        multiSelect
        value={chosen}
        onChoose={(id) => onChange(toggled(chosen, id))}
      />
      {(field.allowCustom || field.choices.length === 0) && (
        <CustomValuesEditor
          values={chosen.filter((each) => !listed.includes(each))}
          text={typed}
          onTextChange={props.onType}
          isDisabled={isDisabled}
          isAtLimit={chosen.length >= (field.maxItems ?? Infinity)}
          onChange={(own) => onChange([...new Set([...listed, ...own])])}
        />
      )}
    </>
  )
}

function SingleChoice(props: ControlProps) {
  const { field, onChange, onChoice } = props
  const { placeholder, minLength, maxLength } = field
  const value = String(props.value)
  // Whether the user typed the value instead of choosing it. The value alone doesn't show that, because typed
  // text may briefly equal the id of a choice.
  const [wasTyped, setWasTyped] = useState(false)
  // A value that matches no choice must have been typed, which also covers a remount, when
  // `wasTyped` starts as false again. Typed text goes to the custom answer and the list gets an
  // empty value, so the two are never shown as selected together.
  const isTyped = wasTyped || !isChoice(field, value)
  function handleChoose(optionId: string, submits: boolean) {
    // Choosing the selected option again clears it, but only in an optional field and only if the
    // choice doesn't also submit. Typed text that happens to equal the option's id isn't a
    // selection yet, so choosing that option selects it.
    const takesBack = optionId === value && !submits && !field.isRequired && !isTyped
    setWasTyped(false)
    onChoice(takesBack ? '' : optionId, submits)
  }
  const customAnswer = {
    'aria-label': field.label,
    placeholder,
    minLength,
    maxLength,
    value: isTyped ? value : '',
    replaced: props.replaced,
    onChange: (text: string) => {
      // Without this flag, typing text that passes through an option's id would empty the input
      // and select that option in the middle of a word.
      setWasTyped(true)
      onChange(text)
    },
  }
  return (
    <QuestionOptionList
      {...listProps(props)}
      value={isTyped ? '' : value}
      customAnswer={field.allowCustom ? customAnswer : undefined}
      onChoose={handleChoose}
    />
  )
}
