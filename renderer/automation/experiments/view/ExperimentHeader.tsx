/*
 * Draws the bar above an experiment, with its candidate count and the buttons that act on it as a
 * whole. Judging, showing results and retrying the cleanup are left to callbacks of the parent,
 * while opening all candidates, discarding and closing are triggered here directly. The
 * experiment's status and crown decide which of the judging buttons appear, and the running
 * operation is the main reason for disabling a button. JudgeButton receives the same props and
 * adds a hint about its own state.
 */
import { BrushCleaning, Columns2, Crown, FlaskConical, ScrollText, Trash2, X } from 'lucide-react'
import type { Experiment } from '../../../contracts/records/automation/experiment.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { MAC_TRAFFIC_LIGHT_PAD_CLASS, titleBarAreaStyle } from '../../../shell/chrome/titleBar.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { askToDiscardExperiment } from '../askToDiscardExperiment.tsx'
import type { ExperimentOperation } from './useOperation.ts'

type Props = {
  experiment: Experiment
  /**
   * Undefined while nothing runs. Some buttons are blocked by any operation, others only by
   * particular ones.
   */
  operation: ExperimentOperation | undefined
  /** Whether a candidate is still working. */
  isActive: boolean
  /**
   * If false, judging is blocked whatever the state of the candidates.
   */
  hasJudge: boolean
  onJudge: () => void
  onShowResults: () => void
  /** Set if worktrees are left although the winner was chosen. */
  onRetryCleanup: (() => void) | undefined
}

export function ExperimentHeader(props: Props) {
  const { experiment, operation, isActive, onRetryCleanup } = props
  const { id, title, candidates, crown, status } = experiment
  const isCompact = useCompactLayout()
  // Read without subscribing, since only functions are needed from the store and no displayed
  // value depends on it.
  const { openGroupGrid, openHome } = useAppStore.getState()
  // Merging and discarding are the operations during which the candidates can't be opened together
  // and the view can't be closed from here.
  const isEnding = operation === 'merge' || operation === 'discard'
  // The compact layout drops the icon, title, close button and window-drag styling, but keeps the
  // count and the other actions. Opening all needs at least two candidates, so with one the button
  // is visible but disabled. The results button depends on a crown from the AI source, so a crown
  // from another source does not show it.
  return (
    <header
      style={isCompact ? undefined : titleBarAreaStyle()}
      className={`min-h-toolbar shrink-0 ${isCompact ? '' : `quorvane-window-drag ${MAC_TRAFFIC_LIGHT_PAD_CLASS}`}`}
    >
      <div className="mx-auto flex h-full max-w-conversation items-center gap-2 px-4">
        {!isCompact && (
          <>
            <FlaskConical aria-hidden className="size-4 shrink-0 text-muted" />
            <h1 title={title} className="truncate font-semibold">
              {title}
            </h1>
          </>
        )}
        <span className="shrink-0 rounded-full bg-default-soft px-2 py-0.5 text-2xs font-medium text-muted">
          {t('{count, plural, one {# candidate} other {# candidates}}', { count: candidates.length })}
        </span>
        <div className="ml-auto flex shrink-0 items-center gap-1">
          <Button
            variant="ghost"
            isDisabled={candidates.length < 2 || isEnding}
            onPress={() => openGroupGrid(id)}
          >
            <Columns2 />
            {t('Open all')}
          </Button>
          {crown?.source === 'ai' && (
            <Button variant="ghost" isDisabled={operation === 'crown'} onPress={props.onShowResults}>
              <ScrollText />
              {t('Results')}
            </Button>
          )}
          {status !== 'decided' && <JudgeButton {...props} />}
          {onRetryCleanup && (
            <Button
              variant="secondary"
              isDisabled={operation !== undefined || isActive}
              isPending={operation === 'cleanup'}
              onPress={onRetryCleanup}
            >
              <BrushCleaning />
              {t('Retry cleanup')}
            </Button>
          )}
          <IconButton
            label={t('Discard experiment')}
            className="hover:text-danger!"
            isDisabled={operation === 'discard'}
            isPending={operation === 'discard'}
            onPress={() => void askToDiscardExperiment(id)}
          >
            <Trash2 />
          </IconButton>
          {!isCompact && (
            <IconButton label={t('Close')} isDisabled={isEnding} onPress={() => openHome()}>
              <X />
            </IconButton>
          )}
        </div>
      </div>
    </header>
  )
}

function JudgeButton({ experiment, operation, isActive, hasJudge, onJudge }: Props) {
  // Any operation blocks judging, not just another judgement. With two finished candidates, an
  // available judge and no operation, the button is enabled. An existing crown does not disable
  // it, it only makes it less prominent below, so the candidates can be judged again.
  const isDisabled = operation !== undefined || isActive || experiment.candidates.length < 2 || !hasJudge
  // The missing judge is reported before the unfinished candidates, because waiting for them would
  // not make judging possible.
  const hint = !hasJudge
    ? t('No agent is available as a judge. Install or sign in to one that can write text in the background.')
    : isActive
      ? t('Wait until all candidates have finished.')
      : t('Have an agent compare the candidates and crown the best.')
  const button = (
    <Button
      variant={experiment.crown || isDisabled ? 'ghost' : 'primary'}
      isDisabled={isDisabled}
      onPress={onJudge}
    >
      {operation === 'crown' ? <PixelLoader /> : <Crown />}
      {operation === 'crown' ? t('Judging…') : t('Judge')}
    </Button>
  )
  // A disabled button can't receive the pointer or focus, so the hint that says why it is disabled would
  // never be shown. Wrap the button in an element that can.
  return (
    <Tooltip content={hint} placement="bottom" delay={300}>
      {isDisabled ? (
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex, jsx-a11y/prefer-tag-over-role -- see above
        <span
          role="group"
          tabIndex={0}
          aria-label={hint}
          className="quorvane-no-drag flex rounded-md outline-focus"
        >
          {button}
        </span>
      ) : (
        button
      )}
    </Tooltip>
  )
}
