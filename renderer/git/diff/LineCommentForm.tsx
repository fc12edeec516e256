import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { isComposing, isSubmitChord } from '../../frame/util/isComposing.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { t } from '../../frame/text/t.ts'

type Props = {
  label: string
  /** The line's text, if the form isn't shown below that line. */
  quote?: string | undefined
  placeholder?: string
  initial?: string
  /** The text that was typed before the form was unmounted. `onType` reports each change of it. */
  typed?: string | undefined
  onType?: (text: string) => void
  submitLabel: string
  /** Called with the trimmed text, never with an empty one. */
  onSubmit: (text: string) => void
  onClose: () => void
  /** Called with true while the form is mounted, so that the parent keeps it mounted. */
  onEditingChange?: ((isEditing: boolean) => void) | undefined
}

/**
 * The form for a comment on a line of a diff. Handles Escape itself, so that the key doesn't close the whole
 * page while the user is typing.
 */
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
  // Scroll to the form's buttons, because browsers only scroll to the focused field above them.
  useEffect(() => {
    const showButtons = () => {
      if (form.current!.contains(document.activeElement))
        form.current!.lastElementChild!.scrollIntoView({ block: 'nearest' })
    }
    // Scroll again when the form grows with its text, so that its buttons stay visible.
    const observer = new ResizeObserver(showButtons)
    observer.observe(form.current!)
    // Scroll again when a phone's keyboard opens, because that shrinks the list around the form.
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
