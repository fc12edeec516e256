import { Pencil, Trash2 } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { t } from '../../../frame/text/t.ts'
import { ThreadDockIconButton } from '../../docks/kit/ThreadDockIconButton.tsx'
import { isComposing, isSubmitChord } from '../../../frame/util/isComposing.ts'
import { stopKey } from '../formKit/handleOptionKeys.ts'
import type { LineRange, PlanLineComment } from './buildPlanFeedbackPrompt.ts'

export const rangeLabel = ({ startLine, endLine }: LineRange): string =>
  startLine === endLine
    ? t('Line {line}', { line: startLine })
    : t('Lines {first} to {last}', { first: startLine, last: endLine })

export const commentElementId = (id: string): string => `plan-comment-${id}`

const CARD = 'my-1 ml-10 flex flex-col gap-1.5 rounded-md border border-border p-2 text-sm'

export function PlanCommentComposer(props: {
  label: string
  value: string
  isEditing: boolean
  onChange: (text: string) => void
  onSave: () => void
  onCancel: () => void
  /** Called on Escape. */
  onLeave: () => void
}) {
  const { label, value, isEditing, onChange, onSave, onCancel, onLeave } = props
  const group = useRef<HTMLDivElement>(null)
  useEffect(() => {
    group.current?.querySelector('textarea')?.focus({ preventScroll: true })
    group.current?.scrollIntoView({ block: 'nearest' })
  }, [])
  const isBlank = value.trim() === ''
  function handleKeyDown(event: KeyboardEvent) {
    const saves = isSubmitChord(event) && !isBlank
    if (!saves && (event.key !== 'Escape' || isComposing(event))) return
    stopKey(event)
    if (saves) onSave()
    else onLeave()
  }
  return (
    <div ref={group} role="group" aria-label={label} className={CARD} onKeyDownCapture={handleKeyDown}>
      <span className="text-xs text-muted">{label}</span>
      <TextArea
        data-plan-comment-input
        fullWidth
        rows={3}
        aria-label={t('Comment')}
        placeholder={t('What should be different here?')}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      <div className="flex flex-wrap justify-end gap-1.5">
        <Button variant="ghost" onPress={onCancel}>
          {t('Cancel')}
        </Button>
        <Button variant="secondary" isDisabled={isBlank} onPress={onSave}>
          {isEditing ? t('Update comment') : t('Add comment')}
        </Button>
      </div>
    </div>
  )
}

export function PlanCommentCard(props: {
  comment: PlanLineComment
  isDisabled: boolean
  onEdit: () => void
  onRemove: () => void
}) {
  const { comment, isDisabled, onEdit, onRemove } = props
  return (
    <div id={commentElementId(comment.id)} className={`group/card relative ${CARD}`}>
      <span className="text-xs text-muted">{rangeLabel(comment)}</span>
      <p className="wrap-anywhere whitespace-pre-wrap">{comment.text}</p>
      <div className="absolute top-1 right-1 flex opacity-0 group-hover/card:opacity-100 focus-within:opacity-100 pointer-coarse:opacity-100">
        <ThreadDockIconButton label={t('Edit comment')} isDisabled={isDisabled} onPress={onEdit}>
          <Pencil />
        </ThreadDockIconButton>
        <ThreadDockIconButton danger label={t('Remove comment')} isDisabled={isDisabled} onPress={onRemove}>
          <Trash2 />
        </ThreadDockIconButton>
      </div>
    </div>
  )
}
