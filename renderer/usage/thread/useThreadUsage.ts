/*
 * Finds out which usage provider stands behind a thread's agent and gathers its snapshot, label
 * and ring group. `useThreadUsage` does the lookup for local and remote threads alike, and
 * `useThreadUsageDockData` adds the summary and decides whether there is anything to show. The
 * hooks run unconditionally, so a local thread also passes through the remote ones, and their
 * results are dropped at the end where they don't apply.
 */
import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import { agentProfileKind } from '../../contracts/records/agents/agentProfile.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { providerDisplayLabel } from '../../contracts/records/usage/usage.ts'
import { ringGroupsFor } from '../../contracts/records/usage/usageRings.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useSelectedRingGroup } from '../rail/useSelectedRingGroup.ts'
import { summarizeUsageSnapshot } from '../panel/summarizeUsageSnapshot.ts'
import { useProviderUsageHydration } from '../reads/localUsage.ts'
import { useRemoteHostUsage } from '../reads/useRemoteHostUsage.ts'
import { useProviderUsageSnapshot } from '../snapshots/useProviderUsageStore.ts'
import { resolveUsageProviderId, usageProviderEntries } from '../usageProviders.ts'

type UsageThread = Pick<Thread, 'agentKind' | 'agentInstanceId' | 'remoteServerId'>

/** Returns the usage of a thread's agent, as reported by the thread's own host. */
export function useThreadUsage({ agentKind, agentInstanceId, remoteServerId }: UsageThread) {
  const ownProfiles = useSharedSettingsStore((state) => state.agentInstances)
  // The profiles in this app's settings are left out for a remote thread, because its agent
  // belongs to another host. This affects both the provider id and the label.
  const profiles = remoteServerId ? undefined : ownProfiles
  const providerId = resolveUsageProviderId(agentKind, agentInstanceId, profiles)
  const hasRail = useSharedSettingsStore(({ usage }) => usage.showInSidebar)
  const isPhone = useCompactLayout()
  // Load the usage here only if the sidebar doesn't show it. Otherwise, the sidebar has already loaded it.
  useProviderUsageHydration(!remoteServerId && (isPhone || !hasRail))
  // Hooks can't be called conditionally, so a local thread passes an empty id and ignores the view
  // below.
  const view = useRemoteHostUsage(remoteServerId ?? '')
  const agents = useHostAgentStatusLists(remoteServerId)
  const snapshot = useProviderUsageSnapshot(providerId, remoteServerId)
  const ringGroup = useSelectedRingGroup(providerId, ringGroupsFor(providerId, snapshot?.windows ?? []))
  // An agent with its own profile is listed under a kind built from driver and instance id, so the
  // plain agent kind wouldn't find its label.
  const kind = agentInstanceId ? agentProfileKind({ driver: agentKind, id: agentInstanceId }) : agentKind
  // The first match wins: the name from the provider entries, then the one from the host's agent
  // list, then the provider's general name.
  const label =
    usageProviderEntries(profiles).find(({ id }) => id === providerId)?.label ??
    agents.windows.find((agent) => agent.kind === kind)?.label ??
    providerDisplayLabel(providerId)
  return {
    providerId,
    label,
    ringGroup,
    snapshot: remoteServerId && !view.canRead ? undefined : snapshot,
    /** Set only for a thread of a paired host. */
    view: remoteServerId ? view : undefined,
  }
}

export type ThreadUsage = ReturnType<typeof useThreadUsage>

/**
 * Returns the data for `ThreadUsageDock`, or undefined if the thread's host reports no usage for its agent.
 */
export function useThreadUsageDockData(thread: UsageThread) {
  const usage = useThreadUsage(thread)
  const showEstimatedCost = useSharedSettingsStore((state) => state.usage.showEstimatedCost)
  const { snapshot } = usage
  const summary = summarizeUsageSnapshot(snapshot, showEstimatedCost)
  // Credits or limits aren't required: an ok snapshot with a token record is enough, even if the
  // summary finds no usage.
  if (snapshot?.status !== 'ok' || !(summary.hasUsage || snapshot.tokens)) return undefined
  // `reported` is the same snapshot, but its type is narrowed to the ok status, so the dock needs
  // no further checks.
  return { ...usage, ...summary, reported: snapshot }
}

export type ThreadUsageDockData = NonNullable<ReturnType<typeof useThreadUsageDockData>>
