/*
 * A form for editing a queued message, with a text field for each text segment and a plain label
 * for the others. The parent owns the segments: each keystroke sends a new list up, which comes
 * back as props. Submitting either saves the edit or, once a notice says that it can't be saved,
 * moves the text to the composer.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { isComposing } from '../../../frame/util/isComposing.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { askToDiscard } from '../../../frame/controls/askToDiscard.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { t } from '../../../frame/text/t.ts'
import { focusAtEnd } from '../../../frame/util/focusAtEnd.ts'
import { pathBasename } from '../../../frame/util/paths.ts'
import { segmentPromptText, segmentsToPromptText, setQuotesApart } from '../../../runtime/values/segments.ts'
import { withoutQuote } from './followUpContent.ts'

type Props = {
  segments: PromptSegment[]
  isEdited: boolean
  onChange: (segments: PromptSegment[]) => void
  isPending: boolean
  takesFocus: boolean
  /** Why the edit can't be saved. */
  notice: string | undefined
  onSave: (prompt: string, segments: PromptSegment[]) => void
  /** Moves the text to the thread's composer, where it can still be sent. */
  onKeep: (segments: PromptSegment[]) => void
  onCancel: () => void
}

export function FollowUpEditForm({
  isEdited,
  onChange,
  isPending,
  takesFocus,
  notice,
  onSave,
  onKeep,
  onCancel,
  ...props
}: Props) {
  // The indexes used below refer to this list, which may have one more segment than the props. The
  // first change to the added field sends it to the parent along with the rest.
  const segments = withTextSegment(props.segments)
  const form = useRef<HTMLFormElement>(null)
  useEffect(() => {
    // Focus the last field with the user's own text, rather than one with a quote.
    const fields = ['textarea:not([data-quote])', 'textarea'].flatMap((selector) =>
      [...form.current!.querySelectorAll<HTMLTextAreaElement>(selector)].slice(-1),
    )
    // `fields[0]` is the last field without a quote, or the last quote if there is no other field.
    // Disabled fields can't take focus, so this waits until nothing is pending, and the effect
    // runs again at that point.
    if (takesFocus && !isPending) focusAtEnd(fields[0])
  }, [isPending, takesFocus])
  // The notice that the edit can't be saved makes the form taller, so scroll all of it into view again.
  useEffect(() => {
    if (notice) form.current?.scrollIntoView({ block: 'nearest' })
  }, [notice])
  // Saving uses this version, with its quotes set apart, for both the prompt and the segments.
  // Moving the text to the composer and reporting changes use the segments as they are.
  const edited = setQuotesApart(segments)
  const prompt = segmentsToPromptText(edited)

  // Asks only if something was changed. If the user declines, the form stays open with its text.
  async function leave() {
    if (!isEdited || (await askToDiscard())) onCancel()
  }

  function handleKeyDown(event: KeyboardEvent) {
    // Keeps every key typed in a field from the handlers of surrounding components, not just
    // Escape.
    event.stopPropagation()
    // While an input method is composing text, Escape belongs to it and must not close the form.
    if (event.key === 'Escape' && !isPending && !isComposing(event)) void leave()
  }

  return (
    <form
      ref={form}
      className="flex flex-col gap-1.5 p-2"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load a page.
        event.preventDefault()
        if (notice) onKeep(segments)
        else onSave(prompt, edited)
      }}
    >
      {notice && (
        <p role="status" className="text-warning">
          {notice}
        </p>
      )}
      {segments.map((segment, index) =>
        segment.kind === 'text' ? (
          <TextArea
            key={index}
            fullWidth
            rows={2}
            data-writes-on
            aria-label={t('Edit the queued message')}
            data-quote={segment.selection || undefined}
            disabled={isPending}
            value={segment.content}
            onChange={(event) => onChange(segments.with(index, { ...segment, content: event.target.value }))}
            onKeyDown={handleKeyDown}
          />
        ) : (
          <span
            key={index}
            title={segment.kind === 'attachment' ? segment.path : undefined}
            className="truncate text-muted"
          >
            {segment.kind === 'attachment'
              ? pathBasename(segment.path)
              : segmentPromptText(withoutQuote(segment))}
          </span>
        ),
      )}
      <div className="flex flex-wrap justify-end gap-1.5">
        <Button size="sm" variant="ghost" isDisabled={isPending} onPress={onCancel}>
          {t('Cancel')}
        </Button>
        <Button size="sm" type="submit" isDisabled={!prompt || isPending}>
          {notice ? t('Add to prompt') : t('Save')}
        </Button>
      </div>
    </form>
  )
}

/**
 * Makes sure that there is a field to type in. A message with just an attachment gets an empty
 * text segment after it, in a new array, so the parent's list isn't changed.
 */
function withTextSegment(segments: PromptSegment[]): PromptSegment[] {
  return segments.some(({ kind }) => kind === 'text')
    ? segments
    : [...segments, { kind: 'text', content: '' }]
}
