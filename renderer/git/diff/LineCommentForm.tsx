import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { isComposing, isSubmitChord } from '../../frame/util/isComposing.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { t } from '../../frame/text/t.ts'

type Props = {
  label: string
  /** The line, where the form doesn't stand under it. */
  quote?: string | undefined
  placeholder?: string
  initial?: string
  /** What was typed before the form was taken away, and how it is told of what is typed now. */
  typed?: string | undefined
  onType?: (text: string) => void
  submitLabel: string
  /** Gets the text without space around it, and never an empty one. */
  onSubmit: (text: string) => void
  onClose: () => void
  /** Told while the form is there: whoever draws it must not take it away. */
  onEditingChange?: ((isEditing: boolean) => void) | undefined
}

/** Under a line of a diff. Escape must not close the whole review around what is typed here. */
export function LineCommentForm({
  label,
  quote,
  placeholder,
  initial = '',
  typed,
  onType,
  submitLabel,
  onSubmit,
  onClose,
  onEditingChange,
}: Props) {
  const [text, setText] = useState(typed ?? initial)
  const body = text.trim()
  const form = useRef<HTMLDivElement>(null)
  const [takesFocus] = useState(!typed || typed === initial)
  // Browsers bring only the field into sight, not the buttons below it.
  useEffect(() => {
    const showButtons = () => {
      if (form.current!.contains(document.activeElement))
        form.current!.lastElementChild!.scrollIntoView({ block: 'nearest' })
    }
    // The field grows with its text.
    const observer = new ResizeObserver(showButtons)
    observer.observe(form.current!)
    // A phone's keyboard comes later, and makes the list around the form shorter.
    addEventListener('resize', showButtons)
    return () => {
      observer.disconnect()
      removeEventListener('resize', showButtons)
    }
  }, [])
  useEffect(() => {
    onEditingChange?.(true)
    return () => onEditingChange?.(false)
  }, [onEditingChange])

  function handleKeyDown(event: KeyboardEvent): void {
    const isSubmit = isSubmitChord(event)
    if (!isSubmit && (event.key !== 'Escape' || isComposing(event))) return
    event.preventDefault()
    event.stopPropagation()
    if (!isSubmit) {
      if (!body || body === initial) onClose()
    } else if (body) onSubmit(body)
  }

  return (
    <div
      ref={form}
      data-keep-clear-of-toasts
      className="quorvane-diff-comment flex flex-col gap-2 border-y border-border bg-content p-2 font-sans text-sm"
    >
      {quote && (
        <p className="truncate font-mono text-xs text-muted" title={quote}>
          {quote}
        </p>
      )}
      <TextArea
        data-writes-on
        autoFocus={takesFocus}
        fullWidth
        autoSize
        maxRows={12}
        className="min-h-[4lh]"
        aria-label={label}
        placeholder={placeholder}
        value={text}
        onChange={({ target }) => {
          setText(target.value)
          onType?.(target.value)
        }}
        onKeyDown={handleKeyDown}
      />
      <div className="flex flex-wrap justify-end gap-2">
        <Button size="sm" variant="ghost" onPress={onClose}>
          {t('Cancel')}
        </Button>
        <Button size="sm" isDisabled={!body} onPress={() => onSubmit(body)}>
          {submitLabel}
        </Button>
      </div>
    </div>
  )
}
