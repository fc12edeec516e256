import { useState } from 'react'
import { formatDurationSeconds } from '../../../frame/controls/formatDurationSeconds.ts'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import type { ThreadGoalSummary } from '../../../state/docks/threadGoal.ts'
import { tokenLabel } from '../context/contextUsageSummary.ts'
import type { ThreadDockPlacement } from '../kit/dockContexts.tsx'
import { ThreadDock, ThreadDockBody } from '../kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../kit/ThreadDockHeader.tsx'
import { ThreadDockCollapseButton } from '../kit/ThreadDockIconButton.tsx'
import { useOverflowTooltip } from '../kit/useOverflowTooltip.ts'
import { SubAgentDockPlacementToggle } from '../SubAgentDockPlacementToggle.tsx'
import { GoalDockControls } from './GoalDockControls.tsx'
import { GoalStatusIcon } from './GoalStatusIcon.tsx'
import { useGoalElapsedSeconds } from './useGoalElapsedSeconds.ts'

type Props = {
  threadId: string
  state: ThreadGoalSummary
  placement: ThreadDockPlacement
  showPlacementToggle?: boolean
  onDismiss?: () => void
}

/** The goal that the agent pursues over many turns. */
export function GoalDock({ threadId, state, placement, showPlacementToggle, onDismiss }: Props) {
  const { objective, lastReason } = state
  const [collapsed, setCollapsed] = useState(false)
  const seconds = useGoalElapsedSeconds(threadId, state)
  const elapsed = seconds > 0 && formatDurationSeconds(seconds)
  const figures = goalFigures(state)
  const title = t('Goal')
  const icon = <GoalStatusIcon status={state.status} />
  const controls = (
    <>
      {showPlacementToggle && <SubAgentDockPlacementToggle placement={placement} />}
      <GoalDockControls threadId={threadId} state={state} onDismiss={onDismiss} />
    </>
  )
  if (placement === 'composer') {
    return (
      <ThreadDock ariaLabel={title}>
        <ThreadDockHeader icon={icon} title={title} actions={controls}>
          {(figures || elapsed) && (
            <span className="flex max-w-1/2 shrink-0 gap-1 text-muted tabular-nums">
              {figures && <span className="truncate @max-lg/pane:hidden">{figures}</span>}
              {figures && elapsed && <span className="@max-lg/pane:hidden">·</span>}
              {elapsed && <span className="shrink-0 @lg/pane:min-w-[7ch]">{elapsed}</span>}
            </span>
          )}
          <span className="h-3 w-px shrink-0 self-center bg-border" />
          <GoalObjectiveText objective={objective} lastReason={lastReason} />
        </ThreadDockHeader>
      </ThreadDock>
    )
  }
  const toggle = () => setCollapsed(!collapsed)
  return (
    <ThreadDock placement="right" collapsed={collapsed} ariaLabel={title}>
      <ThreadDockHeader
        icon={icon}
        title={title}
        countLabel={elapsed}
        collapse={{ collapsed, onToggle: toggle }}
        actions={
          <>
            {controls}
            <ThreadDockCollapseButton
              collapsed={collapsed}
              label={collapsed ? t('Expand {title}', { title }) : t('Collapse {title}', { title })}
              onPress={toggle}
            />
          </>
        }
      >
        {collapsed && (
          <span title={objective} className="ml-auto truncate text-muted">
            {objective}
          </span>
        )}
      </ThreadDockHeader>
      {!collapsed && (
        <ThreadDockBody className="flex flex-col gap-2">
          <GoalObjectiveText objective={objective} multiline />
          {figures && <p className="text-muted tabular-nums">{figures}</p>}
          {lastReason && (
            <p className="border-t border-border pt-2 text-muted">
              {t('Last reason: {reason}', { reason: lastReason })}
            </p>
          )}
        </ThreadDockBody>
      )}
    </ThreadDock>
  )
}

function goalFigures({ status, tokensUsed, tokenBudget, iterations = 0 }: ThreadGoalSummary): string {
  const [used, max] = [tokenLabel(tokensUsed ?? 0), tokenLabel(tokenBudget)]
  const tokens = tokenBudget
    ? t('{used} of {max} tokens', { used, max })
    : tokensUsed && t('{used} tokens used', { used })
  const rounds =
    iterations > 0 && t('{count, plural, one {# iteration} other {# iterations}}', { count: iterations })
  return [status === 'paused' && t('Paused'), tokens, rounds].filter(Boolean).join(' · ')
}

function GoalObjectiveText({
  objective,
  lastReason,
  multiline,
}: {
  objective: string
  lastReason?: string | undefined
  multiline?: boolean
}) {
  const { labelRef, tooltipProps } = useOverflowTooltip(Boolean(lastReason))
  const whole = (
    <>
      {objective}
      {lastReason && <span className="mt-1 block">{t('Last reason: {reason}', { reason: lastReason })}</span>}
    </>
  )
  return (
    <Tooltip content={whole} delay={0} className="max-w-lg" {...tooltipProps}>
      <button
        type="button"
        className="min-w-0 rounded-sm text-left outline-focus select-text focus-visible:outline-2"
        onClick={() => tooltipProps.onOpenChange(true)}
      >
        <span ref={labelRef} className={multiline ? 'line-clamp-4 wrap-anywhere' : 'block truncate'}>
          {objective}
        </span>
      </button>
    </Tooltip>
  )
}
