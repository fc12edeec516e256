/*
 * Renders the numbered answers to a question as a listbox, followed by an optional text field for
 * the user's own answer. The parent owns the choice and the text: rows report through `onChoose`,
 * the field through its `onChange`, and the result comes back as `value`. Digits and arrows are
 * not handled here; `handleOptionKeys` finds the rows and the field by `data-question-option` and
 * presses or focuses them. Only Enter on an option is handled in the list, because it can also
 * submit.
 */
import { Check } from 'lucide-react'
import type { ChangeEvent, ComponentProps, KeyboardEvent, ReactNode } from 'react'
import { t } from '../../../frame/text/t.ts'
import { useGrownHeight } from '../../../frame/controls/useGrownHeight.ts'
import { InlineMarkdown } from '../../../timeline/markdown/InlineMarkdown.tsx'
import { hasModifier, optionShortcut, stopKey } from './handleOptionKeys.ts'

export type QuestionOption = {
  optionId: string
  label: string
  description?: string | undefined
  /** A text drawing of what the option would look like. */
  preview?: string | undefined
}

/** Styles a list of options: aligns their numbers with the heading's icon, and their labels with its text. */
export const OPTION_ROWS_CLASS = '-mx-2 flex flex-col gap-px'
export const OPTION_ROW_CLASS =
  'flex min-h-row w-full min-w-0 shrink-0 items-center gap-1.5 rounded-md px-2 py-1 text-left text-sm -outline-offset-2 outline-focus'
export const OPTION_INPUT_CLASS = 'min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted'

type CustomAnswer = {
  'aria-label': string
  isSecret?: boolean
  /**
   * Replaces the list's `isDisabled` for this field when given, because these members are spread
   * after it.
   */
  disabled?: boolean
  placeholder?: string
  value: string
  /** Typed text that was replaced when the user chose an option. Pressing the text field restores it. */
  replaced?: string | undefined
  onChange: (text: string) => void
}

type Props = {
  label: string
  options: readonly QuestionOption[]
  value: string | readonly string[]
  multiSelect?: boolean
  isDisabled: boolean
  /** `submits` is true if a single choice was made with Enter. */
  onChoose: (optionId: string, submits: boolean) => void
  customAnswer?: CustomAnswer | undefined
  describedBy?: string | undefined
  isInvalid?: boolean
  isRequired?: boolean
}

export function QuestionOptionList(props: Props) {
  const { options, value, multiSelect = false, isDisabled, onChoose, customAnswer } = props
  // Brings both forms of `value` to an array: 'a' becomes ['a'], and ['a', 'b'] stays as it is.
  const selected = [value].flat()
  // Tab stops at one option only: the first selected one in the order of the list, not of the
  // choices. With options a, b, c and the value ['c', 'b'], that is b. Without a selection it is
  // the first option.
  const tabStop = options.find(({ optionId }) => selected.includes(optionId)) ?? options[0]
  function handleKeyDown(event: KeyboardEvent, optionId: string) {
    // Space is left to the button, whose click chooses without submitting. Digits also arrive as a
    // click.
    if (event.key !== 'Enter' || hasModifier(event)) return
    // Must also run for repeated events. Otherwise the button would turn Enter into a click, and
    // `onClick` would choose the option again, which would undo the choice if the parent toggles
    // it.
    stopKey(event)
    // Ignore repeated events, because a held key would answer the next question as well.
    if (!event.repeat) onChoose(optionId, !multiSelect)
  }
  return (
    <div className={OPTION_ROWS_CLASS}>
      {options.length > 0 && (
        <div
          role="listbox"
          aria-label={props.label}
          aria-multiselectable={multiSelect}
          aria-invalid={props.isInvalid}
          aria-required={props.isRequired}
          aria-describedby={props.describedBy}
          className="flex max-h-[35vh] flex-col gap-px overflow-y-auto overscroll-contain"
        >
          {options.map((option, index) => (
            <QuestionOptionRow
              key={option.optionId}
              index={index}
              option={option}
              isSelected={selected.includes(option.optionId)}
              disabled={isDisabled}
              tabIndex={option === tabStop ? 0 : -1}
              onClick={() => onChoose(option.optionId, false)}
              onKeyDown={(event) => handleKeyDown(event, option.optionId)}
            />
          ))}
        </div>
      )}
      {customAnswer && <CustomAnswerRow index={options.length} disabled={isDisabled} {...customAnswer} />}
    </div>
  )
}

type RowProps = ComponentProps<'button'> & {
  index: number
  option: QuestionOption
  isSelected: boolean
}

/**
 * The number shown has to match the row's position among all elements with `data-question-option`,
 * because a digit picks by that position and counts disabled rows too. From the tenth row on there
 * is a number but no shortcut.
 */
function QuestionOptionRow({
  index,
  option: { label, description, preview },
  isSelected,
  ...button
}: RowProps) {
  return (
    <button
      {...button}
      type="button"
      role="option"
      data-question-option
      aria-selected={isSelected}
      aria-keyshortcuts={optionShortcut(index)}
      className={`${OPTION_ROW_CLASS} hover:bg-default-soft focus-visible:outline-2 disabled:opacity-45 aria-selected:bg-default-soft`}
    >
      <QuestionOptionMarker isActive={isSelected}>{index + 1}</QuestionOptionMarker>
      <span className="flex min-w-0 flex-col">
        <span className="wrap-anywhere">
          <InlineMarkdown text={label} />
        </span>
        {description && (
          <span className="text-xs wrap-anywhere text-muted">
            <InlineMarkdown text={description} />
          </span>
        )}
        {preview && (
          <span className="overflow-x-auto py-1 font-mono text-xs leading-normal whitespace-pre">
            {preview}
          </span>
        )}
      </span>
    </button>
  )
}

/**
 * Continues the numbering of the options: after three options, `index` is 3 and the field is
 * number 4.
 */
function CustomAnswerRow({
  index,
  value,
  replaced,
  isSecret = false,
  onChange,
  placeholder = t('Type your own answer'),
  ...props
}: CustomAnswer & { index: number }) {
  // Called for a secret field as well, because React needs the same hooks on every render,
  // although only the textarea takes the ref.
  const longField = useGrownHeight(!isSecret)
  // Shared by both kinds of field. A digit pressed on an option focuses and clicks this field, so
  // it restores replaced text just as a pointer does.
  const field = {
    ...props,
    'data-question-option': true,
    'data-writes-on': true,
    'aria-keyshortcuts': optionShortcut(index),
    autoComplete: 'off',
    value,
    // Restore the replaced text only on a press, because arrow keys and Tab also move the focus through this
    // field.
    onClick: () => !value && replaced && onChange(replaced),
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onChange(event.target.value),
  }
  // As a label, the whole row passes a click on to the field. Replaced text appears as the
  // placeholder of the textarea only, so a replaced secret is never shown in plain text.
  return (
    <label className={`${OPTION_ROW_CLASS} cursor-text focus-within:outline-2`}>
      <QuestionOptionMarker isActive={value.trim() !== ''}>{index + 1}</QuestionOptionMarker>
      {isSecret ? (
        <input {...field} type="password" className={OPTION_INPUT_CLASS} placeholder={placeholder} />
      ) : (
        <textarea
          {...field}
          ref={longField}
          rows={1}
          className={`${OPTION_INPUT_CLASS} field-sizing-content max-h-[6lh] resize-none`}
          placeholder={replaced || placeholder}
        />
      )}
    </label>
  )
}

export function QuestionOptionMarker({
  isActive = false,
  children,
}: {
  isActive?: boolean
  children?: ReactNode
}) {
  const tone = isActive ? 'bg-accent text-accent-foreground' : 'border border-border text-muted'
  return (
    <span
      aria-hidden
      className={`grid size-4.5 shrink-0 place-items-center rounded-sm text-2xs tabular-nums ${tone}`}
    >
      {isActive ? <Check className="size-3 stroke-2!" /> : children}
    </span>
  )
}
