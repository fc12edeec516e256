/*
 * Renders a list of CI runs in one of two row layouts, picked by the compact-layout hook. It keeps
 * no state of its own: selection, pending state and handlers come in through props, and a press
 * goes back out as the run's id. Both row components take the same props, so the list picks one of
 * them and renders each run with it. The handlers are passed through as a group to runMenuItems,
 * which turns them into a row's menu items.
 */
import { EllipsisVertical, ExternalLink, Workflow } from 'lucide-react'
import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ResponsiveContextMenuTrigger } from '../../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { RelativeTime } from '../../frame/controls/RelativeTime.tsx'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { ResponsiveActionMenu } from '../pull-requests/parts/ResponsiveActionMenu.tsx'
import { ActionsStatusBadge } from './ActionsStatusBadge.tsx'
import { openOnForgeItem, type RunHandlers, runMenuItems } from './runActions.tsx'
import { runLabel } from './runState.ts'

type Props = RunHandlers & {
  runs: readonly ActionsRun[]
  selectedRunId: number | undefined
  isLoading: boolean
  pendingRunId: number | undefined
  onSelect: (runId: number) => void
}

type RowProps = RunHandlers & {
  run: ActionsRun
  isSelected: boolean
  isPending: boolean
  onPress: () => void
}

export function ActionsRunList({
  runs,
  selectedRunId,
  isLoading,
  pendingRunId,
  onSelect,
  ...handlers
}: Props) {
  // Called before the early return, because React requires the same hooks in the same order on
  // each render.
  const isCompact = useCompactLayout()
  // The loader needs an empty list as well as isLoading. If runs are already there during a
  // reload, their rows stay in place and isLoading has no effect.
  if (runs.length === 0) {
    return isLoading ? (
      <CenteredLoader />
    ) : (
      <EmptyState icon={Workflow} title={t("This workflow hasn't run yet.")} />
    )
  }
  // Both candidates are defined at module level, so the reference is stable and the rows survive a
  // rerender. A change of layout swaps the component type, and React then mounts the rows anew.
  const Row = isCompact ? PhoneRow : WideRow
  return (
    <ul
      aria-label={t('Workflow runs')}
      className={isCompact ? 'flex flex-col' : '@container rounded-md border border-border'}
    >
      {runs.map((run) => (
        <Row
          key={run.id}
          {...handlers}
          run={run}
          isSelected={run.id === selectedRunId}
          isPending={run.id === pendingRunId}
          onPress={() => onSelect(run.id)}
        />
      ))}
    </ul>
  )
}

const FACT = 'hidden truncate text-xs text-muted @4xl:block'

function WideRow({ run, isSelected, isPending, onPress, ...handlers }: RowProps) {
  const label = runLabel(run)
  // The || also skips an empty string. The cell below shows a dash if this name equals the label,
  // so that the same text doesn't appear twice in a row.
  const workflowName = run.workflowName || run.name
  return (
    <li
      className={`relative flex items-center gap-3 px-3 py-2 not-first:border-t not-first:border-border hover:bg-row-hover @4xl:grid @4xl:grid-cols-[auto_minmax(0,1fr)_8rem_9rem_7rem_6rem_auto] ${isSelected ? 'bg-row-active before:absolute before:inset-y-0 before:start-0 before:w-0.5 before:bg-accent' : ''}`}
    >
      <ActionsStatusBadge outcome={run} showLabel={false} />
      <div className="min-w-0 flex-1">
        <button
          type="button"
          title={label}
          aria-current={isSelected || undefined}
          className="block max-w-full truncate rounded-sm text-start text-sm font-medium outline-none hover:underline focus-visible:ring-2 focus-visible:ring-focus"
          onClick={onPress}
        >
          {label}
        </button>
        <RunFacts run={run} className="@4xl:hidden" />
      </div>
      <span title={workflowName} className={FACT}>
        {workflowName && workflowName !== label ? workflowName : '—'}
      </span>
      <span title={run.headBranch} className={`${FACT} font-mono`}>
        {run.headBranch || '—'}
      </span>
      <span className={FACT}>{run.event || '—'}</span>
      <span className={`${FACT} tabular-nums`}>
        #{run.number}
        {run.createdAt && <RelativeTime iso={run.createdAt} className="block truncate" />}
      </span>
      <div className="flex w-15 shrink-0 justify-end">
        {run.url && (
          <IconButton label={t('Open on GitHub')} onPress={() => openExternalWithToast(run.url!)}>
            <ExternalLink />
          </IconButton>
        )}
        <ResponsiveActionMenu
          label={t('Run actions')}
          sections={[{ id: 'run', items: runMenuItems(run, handlers) }]}
          trigger={
            <IconButton label={t('Run actions')} isDisabled={isPending}>
              <EllipsisVertical />
            </IconButton>
          }
        />
      </div>
    </li>
  )
}

/**
 * Unlike the wide row, this one has no visible buttons: its actions are in a context menu around
 * the row. While the run is pending, the whole button is disabled, not just the menu.
 */
function PhoneRow({ run, isSelected, isPending, onPress, ...handlers }: RowProps) {
  const label = runLabel(run)
  // The link to the forge comes first, as this layout has no separate button for it. The menu
  // reports just the id of the chosen item, and find takes the first match in this array, so ids
  // must be unique across both sources.
  const items = [...openOnForgeItem(run.url), ...runMenuItems(run, handlers)]
  return (
    <li>
      <ResponsiveContextMenuTrigger
        label={label}
        items={items.map(({ id, label: text, icon, danger, disabled = false }) => ({
          id,
          label: text,
          icon,
          isDisabled: disabled,
          ...(danger && { variant: 'danger' as const }),
        }))}
        onAction={(id) => items.find((item) => item.id === id)?.onSelect()}
      >
        <button
          type="button"
          disabled={isPending}
          aria-current={isSelected || undefined}
          className="flex w-full items-start gap-3 rounded-md px-3 py-2.5 text-start active:bg-row-active disabled:opacity-45"
          onClick={onPress}
        >
          <span className="mt-0.5">
            <ActionsStatusBadge outcome={run} showLabel={false} />
          </span>
          <span className="min-w-0 flex-1">
            <span className="block truncate text-sm font-medium">{label}</span>
            <RunFacts run={run} />
          </span>
        </button>
      </ResponsiveContextMenuTrigger>
    </li>
  )
}

/**
 * Leaves out a fact that is missing, where the wide cells show a dash. WideRow passes a class that
 * hides this line at the same width at which the FACT cells appear, so both must change together.
 */
function RunFacts({ run, className = '' }: { run: ActionsRun; className?: string }) {
  return (
    <span className={`flex min-w-0 gap-1.5 text-xs text-muted ${className}`}>
      {run.headBranch && <span className="truncate font-mono">{run.headBranch}</span>}
      {run.event && <span className="truncate">{run.event}</span>}
      <span className="shrink-0 tabular-nums">#{run.number}</span>
      {run.createdAt && <RelativeTime iso={run.createdAt} className="shrink-0" />}
    </span>
  )
}
