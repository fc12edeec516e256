/*
 * Lists the user's own values with a remove button each, followed by an input for adding another.
 * Both the values and the unfinished text belong to the parent: `add` reports the longer list and
 * then clears the text, and removing reports a shorter one. `values` excludes the listed options,
 * although `isAtLimit` counts them too.
 */
import { Plus, X } from 'lucide-react'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { ThreadDockIconButton } from '../../docks/kit/ThreadDockIconButton.tsx'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { stopKey } from './handleOptionKeys.ts'
import {
  OPTION_INPUT_CLASS,
  OPTION_ROW_CLASS,
  OPTION_ROWS_CLASS,
  QuestionOptionMarker,
} from './QuestionOptionList.tsx'

type Props = {
  values: readonly string[]
  /**
   * The current text of the input field. The form submits it too, because a user who presses Submit
   * means this value as well.
   */
  text: string
  onTextChange: (text: string) => void
  isDisabled: boolean
  isAtLimit: boolean
  onChange: (values: string[]) => void
}

/** Lets the user add values to the listed options of a multiple choice. */
export function CustomValuesEditor({ values, text, onTextChange, isDisabled, isAtLimit, onChange }: Props) {
  const value = text.trim()
  // The limit stops adding, not removing. Text left in the input at the limit stays editable,
  // because the form counts it as one more value and the user must be able to delete it.
  const isClosed = isDisabled || isAtLimit
  function add() {
    if (!value || isClosed) return
    // A duplicate only clears the input. At the limit, the return above keeps the text.
    if (!values.includes(value)) onChange([...values, value])
    onTextChange('')
  }
  return (
    <div className={OPTION_ROWS_CLASS}>
      {values.map((each) => (
        <div key={each} className={`${OPTION_ROW_CLASS} bg-default-soft`}>
          <QuestionOptionMarker isActive />
          <span className="min-w-0 flex-1 wrap-anywhere">{each}</span>
          <ThreadDockIconButton
            compact
            label={t('Remove {value}', { value: each })}
            isDisabled={isDisabled}
            onPress={() => onChange(values.filter((other) => other !== each))}
          >
            <X />
          </ThreadDockIconButton>
        </div>
      ))}
      <div className={`${OPTION_ROW_CLASS} py-0 has-[input:focus]:outline-2`}>
        <QuestionOptionMarker>
          <Plus className="size-3" />
        </QuestionOptionMarker>
        <input
          data-question-enter-local
          aria-label={t('Add a value')}
          placeholder={t('Add a value')}
          className={OPTION_INPUT_CLASS}
          disabled={isDisabled || (isAtLimit && !text)}
          value={text}
          onChange={(event) => onTextChange(event.target.value)}
          onKeyDown={(event) => {
            // An Enter that confirms an input method's composition must not add the half-finished
            // word.
            if (event.key !== 'Enter' || isComposing(event)) return
            stopKey(event)
            add()
          }}
        />
        {value && (
          <Button size="sm" variant="ghost" isDisabled={isClosed} onPress={add}>
            {t('Add')}
          </Button>
        )}
      </div>
    </div>
  )
}
