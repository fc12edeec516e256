/*
 * Shows how much of its context a thread has used, as a short summary in the collapsed header and
 * as a bar in the body. Both come from one contextUsageSummary result, so they can't disagree.
 */
import { ChartPie } from 'lucide-react'
import { useHostAgentStatuses } from '../../agents/statuses/hostAgentStatuses.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useProject } from '../../state/selectors/records.ts'
import { ContextUsageBar } from '../../thread-pane/docks/context/ContextDock.tsx'
import { ContextPercentIndicator } from '../../thread-pane/docks/context/ContextUsageIndicator.tsx'
import { contextUsageSummary, contextUsageTone } from '../../thread-pane/docks/context/contextUsageSummary.ts'
import { CollapsibleDock } from './CollapsibleDock.tsx'
import { DOCK_TITLES } from './dockTitles.ts'

/**
 * Tones without an entry get the muted colour where the class is looked up.
 */
const TONE_CLASS: Record<string, string> = { danger: 'text-danger', warning: 'text-warning' }

export function ThreadContextDock({ thread }: { thread: Thread }) {
  const project = useProject(thread.projectId)
  // The thread's own server takes precedence over the one of its project.
  const agents = useHostAgentStatuses(thread.remoteServerId ?? project?.remoteServerId, project?.location)
  const reportedUsage = useAppStore((state) => state.runtimeContextByThread[thread.id])
  const usage = contextUsageSummary({
    thread,
    agentStatus: agents.find(({ kind }) => kind === thread.agentKind),
    reportedUsage,
  })
  const { percent, usedTokens, detail } = usage
  // Stands in for a missing percentage: a dash if the used tokens are unknown too, otherwise the
  // detail text.
  const withoutPercent = usedTokens === undefined ? '–' : detail
  // The short text is hidden from screen readers, which read the full detail instead. A percentage
  // of 0 is shown as "0%", because only undefined counts as missing.
  const summary = (
    <span
      title={detail}
      className={`flex min-w-0 items-center gap-1.5 self-center tabular-nums ${TONE_CLASS[contextUsageTone(percent)] ?? 'text-muted'}`}
    >
      <ContextPercentIndicator percent={percent} />
      <span aria-hidden className="truncate">
        {percent === undefined ? withoutPercent : `${percent}%`}
      </span>
      <span className="sr-only">{detail}</span>
    </span>
  )
  return (
    <CollapsibleDock icon={ChartPie} title={t(DOCK_TITLES.context)} summary={summary}>
      <ContextUsageBar summary={usage} />
    </CollapsibleDock>
  )
}
