/*
 * Shows a plan line by line, with a button for each line's number, so that the user can select
 * lines and comment on them. Pointer, keyboard and screen reader input all end in calls to
 * `selection`, which holds the range, the composer and its text; the only state here is which
 * number Tab reaches. The composer and the saved comments are placed between the lines they belong
 * to.
 */
import { Plus } from 'lucide-react'
import { Fragment, type KeyboardEvent, type MouseEvent, useId, useMemo, useState } from 'react'
import { t } from '../../../frame/text/t.ts'
import { clamp } from '../../../frame/util/clamp.ts'
import { type LineRange, type PlanLineComment, splitPlanLines } from './buildPlanFeedbackPrompt.ts'
import { parsePlanMarkdownBlocks } from './parsePlanMarkdownBlocks.ts'
import { PlanCommentCard, PlanCommentComposer, rangeLabel } from './planComments.tsx'
import { PlanLineView } from './PlanLineView.tsx'
import type { PlanSelection } from './usePlanSelection.ts'

type Props = {
  plan: string
  notes: readonly PlanLineComment[]
  selection: PlanSelection
  isDisabled: boolean
  onRemove: (id: string) => void
}

export function PlanLines({ plan, notes, selection, isDisabled, onRemove }: Props) {
  const id = useId()
  // There must be exactly one block per line of the plan, because a block's index + 1 serves as
  // its line number. The memo avoids parsing again whenever the selection or the typed text
  // changes.
  const blocks = useMemo(() => parsePlanMarkdownBlocks(splitPlanLines(plan)), [plan])
  const [tabStop, setTabStop] = useState(1)
  const { range, composer } = selection

  function handleKeyDown(event: KeyboardEvent<HTMLElement>, line: number) {
    const moves: Partial<Record<string, number>> = {
      ArrowDown: line + 1,
      ArrowUp: line - 1,
      Home: 1,
      End: blocks.length,
    }
    // Stays undefined for Enter and Space, which select the line instead of moving the focus.
    const next = moves[event.key]
    if (next === undefined && event.key !== 'Enter' && event.key !== ' ') return
    // Also prevents the click that the browser would create from Enter or Space. It has a `detail`
    // of 0, so `onClick` would select the line a second time, without regard to Shift.
    event.preventDefault()
    if (next === undefined) selection.select(line, event.shiftKey)
    else document.getElementById(`${id}-number-${clamp(next, { min: 1, max: blocks.length })}`)?.focus()
  }

  function handleMouseDown(event: MouseEvent, line: number) {
    // Only a plain press of the main button starts a drag. Ctrl with a click opens the context
    // menu on a Mac.
    if (event.button !== 0 || event.ctrlKey || event.metaKey) return
    // Keeps the browser from selecting text while the pointer is dragged across lines.
    event.preventDefault()
    selection.startDrag(line, event.shiftKey)
  }

  function handleTextClick({ shiftKey }: MouseEvent, line: number) {
    // Dragging over text to copy it ends in a click too, so a click counts only if no text is
    // selected. A missing selection object counts as nothing selected.
    if (!isDisabled && window.getSelection()?.isCollapsed !== false) selection.select(line, shiftKey)
  }

  return blocks.map((block, index) => {
    const line = index + 1
    const covers = ({ startLine, endLine }: LineRange) => startLine <= line && line <= endLine
    const isSelected = range !== undefined && covers(range)
    // The current selection takes precedence over the tint of lines that already have a comment.
    const tint = isSelected
      ? 'bg-accent-soft'
      : notes.some(covers)
        ? 'bg-default-soft'
        : 'hover:bg-default-soft'
    return (
      <Fragment key={line}>
        <div
          role="presentation"
          className={`group/line flex items-start gap-2 ${tint}`}
          onMouseEnter={() => selection.dragOver(line)}
        >
          <button
            id={`${id}-number-${line}`}
            type="button"
            data-plan-line={line}
            aria-label={t('Comment on line {lineNumber}', { lineNumber: line })}
            aria-pressed={isSelected}
            aria-describedby={`${id}-text-${line}`}
            disabled={isDisabled}
            tabIndex={line === tabStop ? 0 : -1}
            className="flex h-6 w-8 shrink-0 items-center justify-end rounded-sm pr-1 font-mono text-xs text-muted -outline-offset-2 outline-focus select-none focus-visible:outline-2"
            onFocus={() => setTabStop(line)}
            onMouseDown={(event) => handleMouseDown(event, line)}
            // Select the line for screen readers, which cause a click without a pointer or key event.
            onClick={({ detail }) => detail === 0 && selection.select(line, false)}
            onKeyDown={(event) => handleKeyDown(event, line)}
          >
            <span className="group-hover/line:hidden">{line}</span>
            <Plus aria-hidden className="hidden size-3.5 text-foreground group-hover/line:block" />
          </button>
          <div
            id={`${id}-text-${line}`}
            role="presentation"
            className="min-w-0 flex-1 pr-2 wrap-anywhere"
            // The browser would extend its own text selection on a click with Shift, so prevent that.
            onMouseDown={(event) => event.shiftKey && event.preventDefault()}
            onClick={(event) => handleTextClick(event, line)}
          >
            <PlanLineView block={block} />
          </div>
        </div>
        {range && composer?.line === line && (
          <PlanCommentComposer
            label={rangeLabel(range)}
            value={selection.text}
            isEditing={composer.editedId !== undefined}
            onChange={selection.setText}
            onSave={selection.save}
            onCancel={selection.close}
            onLeave={selection.leave}
          />
        )}
        {notes
          .filter((note) => note.endLine === line && note.id !== composer?.editedId)
          .map((note) => (
            <PlanCommentCard
              key={note.id}
              comment={note}
              isDisabled={isDisabled}
              onEdit={() => selection.edit(note)}
              onRemove={() => onRemove(note.id)}
            />
          ))}
      </Fragment>
    )
  })
}
