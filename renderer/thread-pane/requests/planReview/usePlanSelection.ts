import { type RefObject, useEffect, useState } from 'react'
import type { LineRange, PlanLineComment } from './buildPlanFeedbackPrompt.ts'

/** The lines that are selected, and the comment that is being written about them. */
type Selection = { anchor: number; focus: number; text: string; editedId?: string }

/** Where a comment is written: below a line, and in place of the one that it changes. */
type PlanComposer = { line: number; editedId: string | undefined }

export type PlanSelection = ReturnType<typeof usePlanSelection>

/** Nothing here drops a text that the user has not saved or cancelled. */
export function usePlanSelection(
  root: RefObject<HTMLElement | null>,
  notes: readonly PlanLineComment[],
  onNotesChange: (notes: readonly PlanLineComment[]) => void,
) {
  const [selection, setSelection] = useState<Selection>()
  const [drag, setDrag] = useState<{ composer?: PlanComposer | undefined }>()
  const isDragging = drag !== undefined
  useEffect(() => {
    if (!isDragging) return
    const end = () => setDrag(undefined)
    window.addEventListener('mouseup', end)
    return () => window.removeEventListener('mouseup', end)
  }, [isDragging])

  const range: LineRange | undefined = selection && {
    startLine: Math.min(selection.anchor, selection.focus),
    endLine: Math.max(selection.anchor, selection.focus),
  }
  // Until the button is let go it stays where it was: lines that moved under the pointer would be selected.
  const composer: PlanComposer | undefined = drag
    ? drag.composer
    : selection && range && { line: range.endLine, editedId: selection.editedId }
  const pendingText = selection?.text.trim() ?? ''
  const find = (selector: string) => root.current?.querySelector<HTMLElement>(selector)

  function replaceSelection(next: Selection): boolean {
    if (pendingText) find('[data-plan-comment-input]')?.focus()
    else setSelection(next)
    return !pendingText
  }

  function select(line: number, extendsRange: boolean): boolean {
    if (!extendsRange || !selection) return replaceSelection({ anchor: line, focus: line, text: '' })
    setSelection({ ...selection, focus: line })
    return true
  }

  function close() {
    setSelection(undefined)
    if (range)
      requestAnimationFrame(() => find(`[data-plan-line="${range.endLine}"]`)?.focus({ preventScroll: true }))
  }

  /** Answers all comments, the one being written included. */
  function save(): readonly PlanLineComment[] {
    if (!range || !pendingText) return notes
    const comment = { id: selection?.editedId ?? crypto.randomUUID(), ...range, text: pendingText }
    const next = [...notes.filter(({ id }) => id !== comment.id), comment]
    onNotesChange(next)
    close()
    return next
  }

  return {
    range,
    pendingText,
    text: selection?.text ?? '',
    composer,
    select,
    close,
    save,
    setText: (text: string) => setSelection(selection && { ...selection, text }),
    startDrag: (line: number, extendsRange: boolean) => {
      if (select(line, extendsRange)) setDrag({ composer })
    },
    dragOver: (line: number) => isDragging && select(line, true),
    edit: ({ id, startLine, endLine, text }: PlanLineComment) =>
      replaceSelection({ anchor: startLine, focus: endLine, text, editedId: id }),
  }
}
