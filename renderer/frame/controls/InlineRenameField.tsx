import { type KeyboardEvent, useCallback, useRef } from 'react'
import { isComposing } from '../util/isComposing.ts'
import { t } from '../text/t.ts'
import { useClosedByBack } from './closedByBack.ts'
import { whenUncovered } from './sheet/whenUncovered.ts'

export interface InlineRenameFieldProps {
  initialValue: string
  /** Called with the trimmed text, if it is new and not empty. Otherwise, `onCancel` is called. */
  onCommit: (text: string) => void
  onCancel: () => void
  ariaLabel?: string
}

/** Replaces a name while the user renames it. Its key presses and clicks don't reach the row around it. */
export function InlineRenameField({ initialValue, onCommit, onCancel, ariaLabel }: InlineRenameFieldProps) {
  const hasEnded = useRef(false)
  const field = useRef<HTMLInputElement>(null)
  // A phone's Back commits the name, like a press outside. Leaving the screen would lose the typed text.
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
