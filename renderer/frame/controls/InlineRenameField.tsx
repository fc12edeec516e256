import { type KeyboardEvent, useCallback, useRef } from 'react'
import { isComposing } from '../util/isComposing.ts'
import { t } from '../text/t.ts'
import { useClosedByBack } from './closedByBack.ts'
import { whenUncovered } from './sheet/whenUncovered.ts'

export interface InlineRenameFieldProps {
  initialValue: string
  /** With a trimmed text that is new and not empty; all other endings cancel. */
  onCommit: (text: string) => void
  onCancel: () => void
  ariaLabel?: string
}

/** Takes the place of a name while it is changed. The row around hears nothing of its keys and clicks. */
export function InlineRenameField({ initialValue, onCommit, onCancel, ariaLabel }: InlineRenameFieldProps) {
  const hasEnded = useRef(false)
  const field = useRef<HTMLInputElement>(null)
  // Like a press beside it. Leaving the screen instead would drop what was typed.
  useClosedByBack(true, () => end(field.current?.value.trim() ?? ''))
  const takeFocus = useCallback((input: HTMLInputElement | null) => {
    field.current = input
    return whenUncovered(input, () => {
      input?.focus()
      input?.select()
    })
  }, [])

  function end(text: string) {
    if (hasEnded.current) return
    hasEnded.current = true
    if (text && text !== initialValue) onCommit(text)
    else onCancel()
  }

  function handleKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    event.stopPropagation()
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    end(event.key === 'Enter' ? event.currentTarget.value.trim() : '')
  }

  return (
    <input
      ref={takeFocus}
      aria-label={ariaLabel ?? t('Rename')}
      defaultValue={initialValue}
      enterKeyHint="done"
      className="h-(--control-height-sm) w-full min-w-0 rounded-sm bg-field px-1.5 text-foreground ring-1 ring-focus outline-none"
      onBlur={(event) => end(event.currentTarget.value.trim())}
      onKeyDown={handleKeyDown}
      onClick={(event) => event.stopPropagation()}
      onPointerDown={(event) => event.stopPropagation()}
    />
  )
}
