import { useRef } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { t } from '../../../frame/text/t.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { buildPlanFeedbackPrompt, inLineOrder } from './buildPlanFeedbackPrompt.ts'
import { commentElementId, rangeLabel } from './planComments.tsx'
import { PlanLines } from './PlanLines.tsx'
import { type PlanNotes, usePlanSelection } from './usePlanSelection.ts'

type Props = PlanNotes & {
  plan: string
  isDisabled: boolean
  overall: string
  onOverallChange: (text: string) => void
  onClose: () => void
  onSubmit: (prompt: string) => void
}

/** Lets the user comment on the lines of a plan. The comments are sent as one request for a revision. */
export function PlanReview({
  plan,
  isDisabled,
  overall,
  onOverallChange,
  onClose,
  onSubmit,
  ...kept
}: Props) {
  const { notes, onNotesChange } = kept
  const root = useRef<HTMLDivElement>(null)
  const selection = usePlanSelection(root, kept)
  const isCompact = useCompactLayout()
  const hasFeedback = notes.length > 0 || selection.pendingText !== '' || overall.trim() !== ''
  function close() {
    selection.save()
    onClose()
  }
  return (
    <Modal
      isOpen
      onOpenChange={close}
      size={isCompact ? 'full' : 'lg'}
      className={isCompact ? '' : 'h-[min(1000px,92vh)] w-[min(1280px,96vw)] max-w-none'}
      title={t('Review the plan')}
      footer={
        <>
          <Button variant="ghost" onPress={close}>
            {t('Close')}
          </Button>
          <Button
            isDisabled={isDisabled || !hasFeedback}
            onPress={() => onSubmit(buildPlanFeedbackPrompt(plan, selection.save(), overall))}
          >
            {t('Ask for a revision')}
          </Button>
        </>
      }
    >
      <div ref={root} className="flex flex-col gap-3 text-foreground lg:h-full">
        <p className="text-sm text-muted">
          {t('Select a line, or drag across several line numbers, to add a comment.')}
        </p>
        <div className="flex min-h-0 flex-1 gap-4 max-lg:flex-col">
          <div className="min-w-0 flex-1 lg:overflow-y-auto">
            <div className="mx-auto max-w-3xl text-base">
              <PlanLines
                plan={plan}
                notes={notes}
                selection={selection}
                isDisabled={isDisabled}
                onRemove={(removed) => {
                  onNotesChange(notes.filter(({ id }) => id !== removed))
                  if (kept.written?.editedId === removed) kept.onWrittenChange(undefined)
                }}
              />
            </div>
          </div>
          <div className="flex shrink-0 flex-col gap-2 border-border text-sm max-lg:border-t max-lg:pt-3 lg:w-80 lg:border-l lg:pr-1 lg:pb-1 lg:pl-4">
            <h3 className="font-medium">
              {t('{count, plural, one {# comment} other {# comments}}', { count: notes.length })}
            </h3>
            <CommentList notes={notes} />
            <h3 className="font-medium">{t('Overall feedback')}</h3>
            <TextArea
              fullWidth
              rows={4}
              className="shrink-0"
              aria-label={t('Overall feedback')}
              disabled={isDisabled}
              value={overall}
              onChange={(event) => onOverallChange(event.target.value)}
            />
          </div>
        </div>
      </div>
    </Modal>
  )
}

function CommentList({ notes }: Pick<PlanNotes, 'notes'>) {
  if (notes.length === 0)
    return <p className="flex-1 text-muted">{t('Your comments will be listed here.')}</p>
  return (
    <div className="-ml-2 min-h-0 flex-1 overflow-y-auto">
      {inLineOrder(notes).map((note) => (
        <button
          key={note.id}
          type="button"
          className="flex h-row w-full items-center gap-2 rounded-md px-2 text-left -outline-offset-2 outline-focus hover:bg-default-soft focus-visible:outline-2"
          onClick={() =>
            document
              .getElementById(commentElementId(note.id))
              ?.scrollIntoView({ behavior: 'smooth', block: 'center' })
          }
        >
          <span className="shrink-0 text-xs text-muted">{rangeLabel(note)}</span>
          <span className="truncate">{note.text}</span>
        </button>
      ))}
    </div>
  )
}
