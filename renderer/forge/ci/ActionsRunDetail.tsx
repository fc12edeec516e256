/*
 * Renders the details of one CI run from props, and reports what the user does through callbacks.
 * The layout decides how actions appear: a wide window gets a row of buttons and a close button,
 * and a compact one gets a single menu. Below them, the facts and the jobs are the same in both
 * layouts. Whether a run is completed or failed comes from `runState.ts`, and the wide buttons
 * derive from it what is enabled. The only state kept here is whether each job's steps are
 * unfolded.
 */
import {
  Ban,
  ChevronDown,
  ChevronRight,
  EllipsisVertical,
  ExternalLink,
  GitBranch,
  GitCommitHorizontal,
  RefreshCw,
  RotateCw,
  Trash2,
  X,
} from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ActionsJob, ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { RelativeTime } from '../../frame/controls/RelativeTime.tsx'
import { t } from '../../frame/text/t.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { ResponsiveActionMenu } from '../pull-requests/parts/ResponsiveActionMenu.tsx'
import { ActionsStatusBadge } from './ActionsStatusBadge.tsx'
import {
  openOnForgeItem,
  refreshItem,
  rerunFailedItem,
  type RunHandlers,
  runMenuItems,
} from './runActions.tsx'
import { isRunCompleted, isRunFailed } from './runState.ts'

type Props = RunHandlers & {
  /**
   * Its list of jobs may still be empty while they load, so an empty list alone doesn't mean that
   * the run has none.
   */
  run: ActionsRun
  /**
   * Jobs that are already there stay listed during a reload. The loading text appears only if the
   * list is empty.
   */
  isLoading: boolean
  /** Why the run's jobs couldn't be loaded. */
  error: string | undefined
  /**
   * Disables the actions that change the run. In the compact layout, it disables the whole menu,
   * including the refresh.
   */
  isPending: boolean
  /**
   * Only the wide layout has a button for this.
   */
  onClose: () => void
  onRefresh: () => void
}

/** Shows the state of one CI run, its jobs with their steps, and buttons to restart, cancel or delete it. */
export function ActionsRunDetail(props: Props) {
  const { run, isLoading, error } = props
  const isCompact = useCompactLayout()
  // The order of the cases for the jobs matters: existing jobs win over loading, loading over an
  // error, and an error over the text for an empty run. Otherwise, a failed refresh would hide
  // jobs that are known, or a run would claim to have no jobs before they arrive. The title uses
  // `||`, so an empty title falls back to the workflow's name as well.
  return (
    <section
      aria-label={t('Workflow run')}
      className="flex h-full min-h-0 flex-col gap-5 overflow-y-auto p-4 [scrollbar-gutter:stable]"
    >
      <header className="flex flex-col gap-3">
        <div className="flex items-start gap-2">
          <span className="mt-0.5">
            <ActionsStatusBadge outcome={run} showLabel={false} />
          </span>
          <div className="min-w-0 flex-1">
            <h2 className="text-base font-semibold wrap-anywhere">
              {run.title || run.workflowName || t('Workflow run')}
            </h2>
            <p className="text-xs text-muted">
              {run.workflowName} #{run.number}
            </p>
          </div>
          {isCompact && <PhoneActions {...props} />}
          {!isCompact && (
            <IconButton label={t('Close')} onPress={props.onClose}>
              <X />
            </IconButton>
          )}
        </div>
        {!isCompact && <WideActions {...props} />}
      </header>
      <RunFacts run={run} />
      <section aria-label={t('Jobs')} className="flex flex-col gap-1.5">
        <h3 className="text-sm font-semibold">{t('Jobs')}</h3>
        {run.jobs.length > 0 ? (
          <ul className="flex flex-col">
            {run.jobs.map((job) => (
              <JobRow key={job.id} job={job} />
            ))}
          </ul>
        ) : isLoading ? (
          <p role="status" className="flex items-center gap-2 text-sm text-muted">
            <PixelLoader /> {t('Loading jobs…')}
          </p>
        ) : error ? (
          // On a phone, the error is already shown above.
          !isCompact && <FormError text={error} />
        ) : (
          <p className="text-sm text-muted">{t('This run has no jobs.')}</p>
        )}
      </section>
    </section>
  )
}

function WideActions({ run, isLoading, onRefresh, onRerun, onCancel, onDelete, ...props }: Props) {
  // A read-only view is treated like a pending one, which disables cancelling, restarting and
  // deleting. Refreshing and the link to GitHub don't use this value, so they still work.
  const isPending = props.isPending || props.isReadOnly
  // Cancelling needs a run that isn't completed, and restarting and deleting need one that is. So
  // a run in progress offers only the first, and a finished run only the other two.
  const isCompleted = isRunCompleted(run)
  const canRerun = isCompleted && !isPending
  // Only a failed run has the second button, with the menu for restarting its failed part. The two
  // buttons then drop the rounded corners where they meet, so that they look like one.
  const hasMenu = isRunFailed(run)
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      <Button variant="secondary" isDisabled={isCompleted || isPending} onPress={() => void onCancel(run)}>
        <Ban /> {t('Cancel')}
      </Button>
      <div className="flex gap-px">
        <Button
          variant="secondary"
          isDisabled={!canRerun}
          className={hasMenu ? 'rounded-e-none' : ''}
          onPress={() => void onRerun(run, false)}
        >
          <RotateCw /> {t('Run again')}
        </Button>
        {hasMenu && (
          <ResponsiveActionMenu
            label={t('More ways to run again')}
            sections={[{ id: 'rerun', items: [rerunFailedItem(run, onRerun)] }]}
            trigger={
              <Button
                isIconOnly
                variant="secondary"
                isDisabled={!canRerun}
                aria-label={t('More ways to run again')}
                className="rounded-s-none"
              >
                <ChevronDown />
              </Button>
            }
          />
        )}
      </div>
      <span className="flex-1" />
      <IconButton label={t('Refresh')} isDisabled={isLoading} onPress={onRefresh}>
        <RefreshCw className={isLoading ? 'motion-safe:animate-spin' : ''} />
      </IconButton>
      {run.url && (
        <IconButton label={t('Open on GitHub')} onPress={() => openExternalWithToast(run.url!)}>
          <ExternalLink />
        </IconButton>
      )}
      <IconButton
        label={t('Delete run')}
        className="text-danger"
        isDisabled={!isCompleted || isPending}
        onPress={() => onDelete(run)}
      >
        <Trash2 />
      </IconButton>
    </div>
  )
}

function PhoneActions({ run, isPending, onRefresh, ...handlers }: Props) {
  // `isPending` was taken out of `handlers`, because it disables the trigger as a whole.
  // `isReadOnly` is still in there, and reaches `runMenuItems` together with the callbacks.
  const items = [refreshItem(onRefresh), ...openOnForgeItem(run.url), ...runMenuItems(run, handlers)]
  return (
    <ResponsiveActionMenu
      label={t('Run actions')}
      sections={[{ id: 'run', items }]}
      trigger={
        <IconButton label={t('Run actions')} isDisabled={isPending}>
          <EllipsisVertical />
        </IconButton>
      }
    />
  )
}

function RunFacts({ run }: { run: ActionsRun }) {
  // The number of columns follows the width of this container, not of the window, so a narrow
  // panel in a wide window keeps two. Empty values show a dash. This includes the commit, because
  // cutting an empty hash to 7 characters gives an empty string, which `||` replaces.
  return (
    <div className="@container">
      <dl className="grid grid-cols-2 gap-x-4 gap-y-3 text-sm @md:grid-cols-3">
        <Fact label={t('Status')}>
          <ActionsStatusBadge outcome={run} />
        </Fact>
        <Fact label={t('Event')}>{run.event || '—'}</Fact>
        <Fact label={t('Attempt')}>{run.attempt}</Fact>
        <Fact label={t('Branch')}>
          <GitBranch aria-hidden className="me-1 inline size-3.5 text-muted" />
          {run.headBranch || '—'}
        </Fact>
        <Fact label={t('Commit')}>
          <GitCommitHorizontal aria-hidden className="me-1 inline size-3.5 text-muted" />
          <span className="font-mono">{run.headSha.slice(0, 7) || '—'}</span>
        </Fact>
        <Fact label={t('Updated')}>{run.updatedAt ? <RelativeTime iso={run.updatedAt} /> : '—'}</Fact>
      </dl>
    </div>
  )
}

/**
 * One label with its value. A value that is too long, such as the name of a branch, is cut off on
 * one line instead of making the grid taller.
 */
const Fact = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="min-w-0">
    <dt className="text-xs text-muted">{label}</dt>
    <dd className="truncate">{children}</dd>
  </div>
)

/**
 * A job with steps becomes a button that unfolds them. Without steps, there is nothing to unfold,
 * so the row is plain text and keyboard users don't stop at it.
 */
function JobRow({ job }: { job: ActionsJob }) {
  // Each row has its own state, so several jobs can be open at once. The rows are keyed by job id,
  // so an open job stays open when a refresh brings new data for it.
  const [isOpen, setOpen] = useState(false)
  const hasSteps = job.steps.length > 0
  // Counts by status alone, so a step that is completed counts whatever its result was. With two
  // completed steps and one still running, the row shows 2 of 3.
  const done = job.steps.filter(({ status }) => status === 'completed').length
  // Shared by the button and the plain row, so that both show a job in the same way.
  const content = (
    <>
      <ActionsStatusBadge outcome={job} showLabel={false} />
      <span className="min-w-0 flex-1 truncate text-start">{job.name}</span>
      {hasSteps && (
        <span className="shrink-0 text-xs text-muted tabular-nums">
          {t('{done} of {total} steps', { done, total: job.steps.length })}
        </span>
      )}
    </>
  )
  // The plain row adds `ps-7` to make up for the missing arrow: 6 pixels of padding, 14 for the
  // arrow and 8 for the gap make 28, so the names of all jobs line up.
  const row = 'flex min-h-row min-w-0 flex-1 items-center gap-2 rounded-md px-1.5 py-1 text-sm'
  // The link to GitHub is next to the unfolding button and not inside it, because a button must
  // not contain another one. Pressing the link therefore doesn't unfold the steps.
  return (
    <li>
      <div className="flex items-center">
        {hasSteps ? (
          <button
            type="button"
            aria-expanded={isOpen}
            className={`${row} outline-none hover:bg-row-hover focus-visible:ring-2 focus-visible:ring-focus`}
            onClick={() => setOpen(!isOpen)}
          >
            <ChevronRight
              aria-hidden
              className={`size-3.5 shrink-0 text-muted transition-transform ${isOpen ? 'rotate-90' : ''}`}
            />
            {content}
          </button>
        ) : (
          <div className={`${row} ps-7`}>{content}</div>
        )}
        {job.url && (
          <IconButton label={t('Open on GitHub')} onPress={() => openExternalWithToast(job.url!)}>
            <ExternalLink />
          </IconButton>
        )}
      </div>
      {isOpen && (
        <ol className="flex flex-col gap-1.5 py-1.5 ps-9 text-xs">
          {job.steps.map((step) => (
            <li key={step.number} className="flex min-w-0 items-center gap-2">
              <ActionsStatusBadge outcome={step} />
              <span className="min-w-0 truncate text-muted">{step.name}</span>
            </li>
          ))}
        </ol>
      )}
    </li>
  )
}
