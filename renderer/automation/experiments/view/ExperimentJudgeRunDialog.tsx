/*
 * Follows a judge at work and then presents the verdict. The phase of the run selects one of two
 * modals: a locked one that lists the transcript so far and offers to cancel, or one that names
 * the winner with the reasons. Everything shown is derived from the run passed in, and cancelling
 * or closing is left to the parent.
 */
import { Check, Crown } from 'lucide-react'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import { ShimmerLabel } from '../../../timeline/rows/ShimmerLabel.tsx'
import { fullName } from '../candidateNames.ts'
import { JudgeTitle } from './ExperimentJudgeDialog.tsx'
import { JudgeRichText } from './JudgeRichText.tsx'
import {
  type ExperimentJudgeRun,
  type JudgeAssessment,
  type JudgeTranscriptEntry,
  type JudgeWinner,
  labelWithSolution,
} from './judgeRun.ts'

type Props = { run: ExperimentJudgeRun; onCancel: () => void; onClose: () => void }

export function ExperimentJudgeRunDialog({ run, onCancel, onClose }: Props) {
  if (run.phase === 'running') {
    // The last transcript entry is the step in progress, so of three entries the first two get a
    // check mark and the third the loader. Entries are compared by identity, which works because
    // both sides come from the same array.
    return (
      <Modal
        isOpen
        isLocked
        onOpenChange={onClose}
        title={<JudgeTitle text={t('Judging the candidates')} />}
        footer={
          <Button variant="ghost" onPress={onCancel}>
            {t('Cancel')}
          </Button>
        }
      >
        <ol aria-live="polite" className="flex flex-col gap-2">
          {run.transcript.map((entry) => (
            <JudgeProgressLine key={entry.id} entry={entry} isCurrent={entry === run.transcript.at(-1)} />
          ))}
        </ol>
      </Modal>
    )
  }
  // The winner can be read only after the early return above, which rules out the running phase.
  // If it has no rationale, the modal shows just the crown and the label, and leaves out any
  // assessments as well.
  const { winner } = run
  return (
    <Modal
      isOpen
      size="lg"
      onOpenChange={onClose}
      aria-label={t('We have a winner')}
      footer={
        <Button autoFocus className="mx-auto" onPress={onClose}>
          {t('Done')}
        </Button>
      }
    >
      <div className="flex flex-col items-center gap-1 pb-4 text-center text-foreground">
        <Crown aria-hidden className="size-8 text-warning" />
        <h2 className="text-lg font-semibold">{t('We have a winner')}</h2>
        <p>{labelWithSolution(winner)}</p>
      </div>
      {winner.rationale && <ExperimentVerdictBody winner={winner} />}
    </Modal>
  )
}

function JudgeProgressLine({ entry, isCurrent }: { entry: JudgeTranscriptEntry; isCurrent: boolean }) {
  // Only the steps that wait for something shimmer. A captured entry reports a finished result, so
  // even as the last one it shows the loader but keeps its text still.
  const isThinking = isCurrent && (entry.kind === 'capturing' || entry.kind === 'judging')
  return (
    <li className="flex items-start gap-2">
      <span className="grid h-lh w-4 shrink-0 place-items-center">
        {isCurrent ? <PixelLoader /> : <Check aria-hidden className="size-4 text-success" />}
      </span>
      <ShimmerLabel isRunning={isThinking}>{progressText(entry)}</ShimmerLabel>
    </li>
  )
}

/**
 * Returns plain text for most kinds of entry, but elements for captured changes, because their
 * numbers are coloured.
 */
function progressText(entry: JudgeTranscriptEntry) {
  switch (entry.kind) {
    case 'capturing':
      return entry.mode === 'changes'
        ? t("Collecting the candidates' changes")
        : t("Collecting the candidates' responses")
    case 'judging':
      return entry.mode === 'changes'
        ? t('{judge} is comparing the changes', { judge: entry.judgeLabel })
        : t('{judge} is comparing the responses', { judge: entry.judgeLabel })
    case 'captured-response':
      return `${fullName(entry)} — ${t('{count, plural, one {# character} other {# characters}}', { count: entry.characters })}`
    // With 12 insertions, 3 deletions, 2 files and 1 omitted file, the line reads as the name
    // followed by "+12 −3 (2 files) · 1 file left out". The last part needs a conditional with
    // null: joining it with && would print a bare 0 when no file was omitted.
    case 'captured':
      return (
        <>
          {`${fullName(entry)} — `}
          <span className="text-success">{`+${entry.insertions}`}</span>{' '}
          <span className="text-danger">{`−${entry.deletions}`}</span>
          {` (${t('{count, plural, one {# file} other {# files}}', { count: entry.files })})`}
          {entry.omittedFiles ? (
            <span className="text-warning">
              {` · ${t('{count, plural, one {# file left out} other {# files left out}}', { count: entry.omittedFiles })}`}
            </span>
          ) : null}
        </>
      )
    default:
      // Makes the type check fail if a new kind of entry is added without a case here.
      return entry satisfies never
  }
}

/**
 * The list with its dividing line is left out when there are no assessments, so the rationale then
 * stands alone.
 */
function ExperimentVerdictBody({ winner: { rationale, assessments } }: { winner: JudgeWinner }) {
  return (
    <div className="flex flex-col gap-3 text-foreground select-text">
      <JudgeRichText text={rationale} />
      {assessments.length > 0 && (
        <ul className="flex flex-col gap-3 border-t border-border pt-3">
          {assessments.map((assessment) => (
            <JudgeAssessmentItem key={assessment.threadId} assessment={assessment} />
          ))}
        </ul>
      )}
    </div>
  )
}

/**
 * Labelled by the same function as the winner in the heading, so a candidate can be recognised in
 * both places.
 */
function JudgeAssessmentItem({ assessment }: { assessment: JudgeAssessment }) {
  return (
    <li className="text-muted">
      <h3 className="font-medium text-foreground">{labelWithSolution(assessment)}</h3>
      <JudgeRichText text={assessment.rationale} />
    </li>
  )
}
