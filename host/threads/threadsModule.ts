/*
 * Builds the conversation part of the host: it creates the objects that hold and run threads,
 * starts the background work on them, and returns the routes and procedures through which clients
 * reach them. Histories, feed, agents, follow-ups and threads exist once and travel together as
 * `parts`, so a change made through a route is seen by schedules, watches and the clean-up too.
 * Calling the function already has effects: recovery, timers and a signal listener start before it
 * returns. The returned `close` ends that work again, and what uses the threads stops before the
 * threads themselves.
 */
import { createAgentProcedures } from '../agents/agentProcedures.ts'
import { createAgentRegistry } from '../agents/agentRegistry.ts'
import { createAgentRoutes } from '../agents/agentRoutes.ts'
import { createAgentInstaller } from '../agents/install/agentInstaller.ts'
import { createAdapters } from '../agents/install/installAgent.ts'
import { createInstallProcedures } from '../agents/install/installProcedures.ts'
import { keepUsageFresh } from '../agents/usage/keepUsageFresh.ts'
import { publishProviderUsage } from '../agents/usage/providerUsage.ts'
import { createUsageLog } from '../agents/usage/usageLog.ts'
import { createUsageProcedures } from '../agents/usage/usageProcedures.ts'
import { createWorkflowProcedures } from '../agents/workflows/workflowProcedures.ts'
import { createWritingProcedures } from '../agents/writingProcedures.ts'
import { createRoutingProcedures } from '../crossagents/routingProcedures.ts'
import { createExperimentProcedures } from '../experiments/experimentProcedures.ts'
import { createExperimentRoutes } from '../experiments/experimentRoutes.ts'
import { createHistories } from '../history/histories.ts'
import { createHistoryRoutes } from '../history/historyRoutes.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { serveMemory } from '../memory/serveMemory.ts'
import { createActivityLog } from '../profile/activityLog.ts'
import { serveProfile } from '../profile/serveProfile.ts'
import { createReviewGuideProcedures } from '../forge/guide/reviewGuides.ts'
import { servePrWatches } from '../forge/watches/servePrWatches.ts'
import { serveSchedules } from '../schedules/serveSchedules.ts'
import { createSessionFinder } from '../sessionImport/sessionFinder.ts'
import { createTransferRoutes } from '../transfers/transferRoutes.ts'
import { withFirstMessages } from './firstMessages.ts'
import { createFollowUps } from './followUps.ts'
import { moveToProjectPart } from './moveToProjectPart.ts'
import { startHeartbeat } from './heartbeat.ts'
import { recoverThreads } from './recoverThreads.ts'
import { createAttachmentRelease } from './releaseAttachments.ts'
import { withTerminalThreads } from './terminalThreads.ts'
import { createThreadFeed } from './threadFeed.ts'
import type { ThreadParts } from './threadParts.ts'
import { createThreadProcedures } from './threadProcedures.ts'
import { createThreadRoutes } from './threadRoutes.ts'
import { createThreadSupervisor } from './threadSupervisor.ts'
import { tidyThreads } from './tidyThreads.ts'

/** Provides the conversations with agents: the list of threads, their histories, and their running agents. */
export function createThreadsModule(host: HostContext): HostModule {
  // Created first because the feed, memory, follow-ups and both thread wrappers receive this same
  // instance.
  const histories = createHistories(host.store)
  const feed = createThreadFeed(host, histories)
  const agents = createAgentRegistry(host)
  const installer = createAgentInstaller(host)
  // The log receives a callback, so it can have a provider's usage published without knowing the
  // host's way of publishing.
  const usage = createUsageLog(host.store, (provider) => publishProviderUsage(host, provider))
  const activity = createActivityLog(host.store)
  const profile = serveProfile(host, agents, usage)
  const memory = serveMemory(host, agents, histories)
  const followUps = createFollowUps(host, histories)
  // Built from the inside out: the supervisor is wrapped for terminal threads, and that result is
  // wrapped for first messages. Later code gets only the outermost object, so its calls enter
  // through the first-message layer. Code that kept the bare supervisor would bypass both
  // wrappers.
  const threads = withFirstMessages(
    withTerminalThreads(
      createThreadSupervisor({ host, histories, feed, agents, followUps, usage, activity }),
      { host, feed, agents, histories },
    ),
    { host, histories, feed, followUps, adapters: createAdapters(host, agents, installer) },
  )
  const sessionFinder = createSessionFinder(host, agents)
  // The session finder is in here for the routes and procedures that take `parts`, but it is also
  // used directly below, for listing sessions and for closing.
  const parts: ThreadParts = { host, histories, feed, agents, followUps, threads, sessionFinder }
  // Recovery is called before schedules, watches and the timers are set up, so they are not yet
  // there to use the threads when it begins.
  recoverThreads(parts)
  // Not awaited, because this function must return the module synchronously. A failure is logged
  // and doesn't keep the host from starting.
  moveToProjectPart(host).catch((error: unknown) => host.log('threads', String(error)))
  threads.finishMoves()
  const schedules = serveSchedules(parts)
  const watches = servePrWatches(parts)
  const guides = createReviewGuideProcedures(host, agents)
  // The clean-up timer and the removal listener below share this object: one releases files that
  // nobody uses, the other those of a removed thread.
  const attachments = createAttachmentRelease(host)
  const stopTidying = tidyThreads(parts, attachments)
  const stopHeartbeat = startHeartbeat(parts)
  const stopRefreshing = keepUsageFresh(host)
  // Attachments are released first, while the thread's history still exists. Closing the agent
  // takes time and a signal listener can't be awaited, so a failure to close is caught and logged
  // here instead of becoming an unhandled rejection.
  host.signals.onThreadRemoved((threadId) => {
    attachments.ofThread(threadId)
    threads.close(threadId).catch((error: unknown) => host.log('threads', String(error)))
    histories.remove(threadId)
  })

  // `threads.isLive` is passed on as a bare function, so it must work without `this`. The
  // capabilities of memory are spread last and would win over an entry of the same name.
  return {
    capabilities: {
      bulkThreadRemoval: { versions: [1] },
      threadLaunchMetadata: { versions: [1] },
      firstMessages: { versions: [1] },
      answeringMessages: { versions: [1] },
      threadPermissions: { versions: [1] },
      sessionImport: { versions: [1] },
      threadForks: { versions: [1] },
      threadTransfer: { versions: [1] },
      flatThreadReorder: { versions: [1] },
      conversationSnapshots: { versions: [1] },
      conversationSearch: { versions: [1] },
      experiments: { versions: [1] },
      ...memory.capabilities,
    },
    routes: [
      ...createAgentRoutes(host, agents),
      ...createHistoryRoutes(parts),
      ...createThreadRoutes(parts),
      ...createTransferRoutes(parts),
      ...schedules.routes,
      ...watches.routes,
      ...profile.routes,
      ...memory.routes,
      ...createExperimentRoutes(parts),
    ],
    procedures: [
      ...createAgentProcedures(host, agents),
      ...createInstallProcedures(host, agents, installer),
      ...createUsageProcedures(host, usage),
      ...profile.procedures,
      ...memory.procedures,
      ...createRoutingProcedures(host, agents),
      ...createWritingProcedures(host, agents),
      ...createWorkflowProcedures(host, threads.isLive),
      ...guides.procedures,
      ...createThreadProcedures(parts),
      procedure('listImportableSessions', (filter) => sessionFinder.list(filter)),
      ...createExperimentProcedures(host, agents),
    ],
    // The order matters. The timers stop first, so that no round of the clean-up or heartbeat
    // begins during the shutdown. Schedules and watches hold `parts` and can reach the threads, so
    // they are awaited before the installer, the agents and the threads close. Within each
    // `Promise.all`, the parts close at the same time.
    async close() {
      stopTidying()
      stopHeartbeat()
      stopRefreshing()
      guides.close()
      sessionFinder.close()
      void memory.close()
      await Promise.all([schedules.close(), watches.close()])
      await Promise.all([installer.close(), agents.close(), threads.closeAll()])
    },
  }
}
