import { getHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { agentStatusesForLocation } from '../../../agents/agentStatusesForLocation.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { analyticsProviderKind } from '../../../frame/telemetry/analyticsValues.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { type AnalyticsProperties, threadConfigAnalyticsProperties } from './threadConfigAnalytics.ts'

/**
 * Describes a thread for analytics. Pass `resolveCapabilities: false` for threads whose agent runs on another
 * host. Only properties that all agents share are then reported.
 */
export function threadAnalyticsProperties(
  thread: Thread,
  segments: readonly PromptSegment[] = [],
  { resolveCapabilities = true } = {},
): AnalyticsProperties {
  const { agentKind, config, presentationMode } = thread
  const countOf = (kind: PromptSegment['kind']) => segments.filter((segment) => segment.kind === kind).length
  return {
    ...threadConfigAnalyticsProperties({
      agentKind,
      config,
      presentationMode,
      capabilities: resolveCapabilities ? findAgentStatus(thread)?.capabilities : undefined,
      includeProviderControls: true,
    }),
    attachment_segment_count: countOf('attachment'),
    file_segment_count: countOf('file'),
    mcp_segment_count: countOf('mcp'),
    segment_count: segments.length,
    skill_segment_count: countOf('skill'),
    text_segment_count: countOf('text'),
    thread_segment_count: countOf('thread'),
    has_session_ref: thread.sessionRef !== undefined,
    has_worktree: thread.worktreePath !== undefined,
    presentation: presentationMode,
    provider: analyticsProviderKind(agentKind),
    runtime_kind: presentationMode === 'gui' ? 'structured' : 'pty',
  }
}

function findAgentStatus({ projectId, agentKind }: Thread): AgentStatus | undefined {
  const { windows, wsl } = getHostAgentStatusLists(undefined)
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  const statuses = project ? agentStatusesForLocation(project.location, windows, wsl) : [...windows, ...wsl]
  return statuses.find(({ kind }) => kind === agentKind)
}
