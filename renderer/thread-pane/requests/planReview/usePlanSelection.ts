import { type RefObject, useEffect, useState } from 'react'
import type { LineRange, PlanLineComment } from './buildPlanFeedbackPrompt.ts'

/** The lines that are selected, and the comment that is being written about them. */
type Selection = { anchor: number; focus: number; text: string; editedId?: string }

export type PlanSelection = ReturnType<typeof usePlanSelection>

/** Nothing here drops a text that the user has not saved or cancelled. */
export function usePlanSelection(
  root: RefObject<HTMLElement | null>,
  notes: readonly PlanLineComment[],
  onNotesChange: (notes: readonly PlanLineComment[]) => void,
) {
  const [selection, setSelection] = useState<Selection>()
  const [isDragging, setIsDragging] = useState(false)
  useEffect(() => {
    if (!isDragging) return
    const end = () => setIsDragging(false)
    window.addEventListener('mouseup', end)
    return () => window.removeEventListener('mouseup', end)
  }, [isDragging])

  const range: LineRange | undefined = selection && {
    startLine: Math.min(selection.anchor, selection.focus),
    endLine: Math.max(selection.anchor, selection.focus),
  }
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
    editedId: selection?.editedId,
    isWriting: range !== undefined && !isDragging,
    select,
    close,
    save,
    setText: (text: string) => setSelection(selection && { ...selection, text }),
    startDrag: (line: number, extendsRange: boolean) => setIsDragging(select(line, extendsRange)),
    dragOver: (line: number) => isDragging && select(line, true),
    edit: ({ id, startLine, endLine, text }: PlanLineComment) =>
      replaceSelection({ anchor: startLine, focus: endLine, text, editedId: id }),
  }
}
