/*
 * Launches a thread's agent by one of three routes and reports whether it ran. `startSession`
 * first resolves the MCP servers and waits for a removal that may be under way. It then creates
 * the thread on its owning host, sends a start request to that host, or calls this window's host.
 * The last two routes share the fields from `commonFields` and run inside
 * `withThreadConfigSubmission`. The app store supplies the project's servers and receives the
 * names of the resolved ones.
 */
import { hostProjectLocation } from '../../../contracts/records/projects/location.ts'
import { McpServerConfigSchema } from '../../../contracts/records/extensions/mcpServer.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadStart } from '../../../contracts/records/threads/threadInput.ts'
import { resolveLaunchMcpServers } from '../../../contracts/settings/resolveLaunchMcpServers.ts'
import { readSharedSettings } from '../../../contracts/settings/sharedSettingsStore.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { flattenRemoteThreadMentions } from '../../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  clearPendingHostThreadCreation,
  pendingHostThreadCreation,
} from '../../../state/threads/hostThreadCreation.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { findExperimentByCandidateThread } from '../../../state/app/useExperimentsStore.ts'
import { keepsPermissions } from '../input/keepsPermissions.ts'
import { withThreadConfigSubmission } from '../input/withThreadConfigSubmission.ts'
import { isEmptyLaunch, type LaunchRequest } from './launchRequest.ts'
import { startNewThreadOnHost } from './startNewThreadOnHost.ts'

export type StartOutcome =
  | 'started'
  /** The thread was removed before its agent ran. */
  | 'cancelled'

/**
 * Starts the thread's agent on the host that owns the thread, or on this window's own host. If the owning
 * host doesn't have the thread yet, also creates the thread there.
 */
export async function startSession(launch: LaunchRequest): Promise<StartOutcome> {
  const { thread, providerSwitch } = launch
  // Runs before the first `await`, so the store has the server names at once, even if the launch
  // then ends as cancelled.
  const mcpServers = noteMcpServers(thread)
  const creation = pendingHostThreadCreation(thread.id)
  // Without a creation or a removal this awaits undefined and the launch goes on. A removal that
  // resolves to a truthy value stops it before any host is called.
  if (await creation?.removal) return 'cancelled'

  const host = ports.owningHostAdapter(thread)
  // Creation applies only to a thread that has never had a session. With a `sessionRef` or a
  // provider switch, the launch takes the ordinary start below, even if a creation is still
  // pending.
  if (host && creation && !providerSwitch && !thread.sessionRef) {
    return startNewThreadOnHost(host, launch, creation)
  }
  const fields = commonFields(launch)
  // The route is chosen when `start` is called, not here. Candidate threads of an experiment start
  // through this window's host, even if an adapter for an owning host exists.
  const start = () =>
    host && !findExperimentByCandidateThread(thread.id)
      ? startOnOwningHost(host, launch, fields)
      : startHere(launch, mcpServers, fields)
  await withThreadConfigSubmission(thread.id, thread.config, start)
  // Reached only if the start succeeded. If it rejects, the pending creation stays, so another
  // attempt can still take the creation route above.
  clearPendingHostThreadCreation(thread.id)
  return 'started'
}

async function startOnOwningHost(
  host: HostConnectionAdapter,
  launch: LaunchRequest,
  fields: CommonFields,
): Promise<void> {
  const { segments, projectLocation } = launch
  // The host knows the thread by its own id, so `host.hostId` replaces `thread.id`, and the
  // segments and location are converted for it too. `ensureRunning` is either true or undefined,
  // never false. The MCP servers resolved in this window aren't part of this request.
  const request = definedOnly({
    ...fields,
    threadId: host.hostId,
    projectLocation: hostProjectLocation(projectLocation),
    segments: segments && host.toHostSegments(segments),
    ensureRunning: isEmptyLaunch(launch) || undefined,
  })
  await host.withClient((client) => client.startThread(request))
}

async function startHere(launch: LaunchRequest, mcpServers: McpServers, fields: CommonFields): Promise<void> {
  const { thread, segments, projectLocation } = launch
  // `threadId`, `projectLocation` and `segments` come after the spreads, so they win over fields
  // of the same name.
  const request: ThreadStart = definedOnly({
    ...fields,
    ...mcpServers,
    threadId: thread.id,
    projectLocation,
    segments: segments && flattenRemoteThreadMentions(segments),
  })
  // A GUI thread counts as having a session even without a `sessionRef`, as long as it can be
  // resumed with its config.
  const hasSession =
    thread.sessionRef !== undefined || (thread.presentationMode === 'gui' && thread.canResumeWithConfig)
  // Only a launch with nothing to send may merely ensure that the agent runs. For example, an
  // empty launch with a `sessionRef` calls `ensureThreadRunning`, while the same launch without a
  // session, or one with a prompt, calls `startThread`.
  await callHost(isEmptyLaunch(launch) && hasSession ? 'ensureThreadRunning' : 'startThread', request)
}

type CommonFields = ReturnType<typeof commonFields>

/**
 * Fields that mean the same on both hosts. Ids, locations and segments are left to the callers,
 * because their form depends on the host.
 */
function commonFields(launch: LaunchRequest) {
  const { thread, providerSwitch } = launch
  return {
    agentKind: thread.agentKind,
    agentInstanceId: thread.agentInstanceId,
    config: thread.config,
    keepsPermissions: providerSwitch ? undefined : keepsPermissions(thread),
    prompt: launch.prompt,
    initialSize: launch.initialSize,
    // Another agent can't resume the session of the previous one.
    sessionRef: providerSwitch ? undefined : thread.sessionRef,
    presentationMode: thread.presentationMode,
    userMessageItemId: launch.userMessageItemId,
    previousTurnModel: launch.previousTurnModel,
    modelSwitchItemId: launch.modelSwitchItemId,
    questionAnswer: launch.questionAnswer,
    providerSwitch,
    mentionHandoff: launch.mentionHandoff,
    clientContext: launch.clientContext,
  }
}

type McpServers = ReturnType<typeof resolveLaunchMcpServers>

/** Resolves the MCP servers for a launch, and also stores their names for the thread. */
export function noteMcpServers(thread: Thread): McpServers {
  const { projects, setThreadMcpLaunchCustomServerNames } = useAppStore.getState()
  // A thread whose project isn't in the store launches without project servers instead of failing.
  const stored = projects.find(({ id }) => id === thread.projectId)?.mcpServers ?? []
  // Another version of the app may have stored the project, so skip invalid MCP servers instead of failing
  // the launch.
  const ownServers = stored.flatMap((server) => McpServerConfigSchema.safeParse(server).data ?? [])
  const servers = resolveLaunchMcpServers(
    readSharedSettings(),
    { mcpServers: ownServers },
    thread.config.mcpServerOverrides,
  )
  // Stores the names from the resolved list, not from the project's stored one, so they match what
  // `startHere` sends.
  setThreadMcpLaunchCustomServerNames(
    thread.id,
    servers.mcpServers.map(({ name }) => name),
  )
  return servers
}
