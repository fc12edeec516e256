import * as z from 'zod'
import { nonEmpty } from '../../../renderer/contracts/kit.ts'
import { type PrWatch, prWatchMembers } from '../../../renderer/contracts/records/automation/prWatch.ts'
import { PrReviewScopeSchema } from '../../../renderer/contracts/records/git/pullRequest.ts'
import type { Project } from '../../../renderer/contracts/records/projects/project.ts'
import { locationHostPath } from '../../../renderer/contracts/records/projects/location.ts'
import { isTurnActiveStatus } from '../../../renderer/contracts/records/threads/thread.ts'
import { ModelSelectionSchema } from '../../../renderer/contracts/records/threads/threadConfig.ts'
import { isPlanUsedUp } from '../../agents/usage/planLimits.ts'
import { isSamePath } from '../../files/hostPath.ts'
import { notFound } from '../../http/hostError.ts'
import { get, post, remove, type Route } from '../../http/route.ts'
import { type Clock, systemClock } from '../../schedules/scheduler.ts'
import { putRunThreadAway } from '../../schedules/putRunThreadAway.ts'
import { createThreadWork } from '../../schedules/workInThread.ts'
import type { ThreadParts } from '../../threads/threadParts.ts'
import { trustedPlace } from '../../trust/trustedPlace.ts'
import { mergePullRequest } from '../pullRequests/changePullRequest.ts'
import { readDetails, readThreads } from '../pullRequests/readPullRequest.ts'
import { reachForge } from '../reachForge.ts'
import { checkoutOfBranch, findCheckout, requireNothingLeftOut } from './checkoutOfBranch.ts'
import { restrictMembersToWriters } from './restrictMembersToWriters.ts'
import { createPrWatcher, type WatchWorld } from './prWatcher.ts'
import { createWatchStore } from './watchStore.ts'

const OnPrSchema = z.object({ projectId: nonEmpty, prNumber: z.int().min(1) })
const OrderSchema = z.object(prWatchMembers())
const ScopedOrderSchema = OrderSchema.extend({ reviewScope: PrReviewScopeSchema })
const AgentSchema = z.object({ projectId: nonEmpty, agentKind: nonEmpty, config: ModelSelectionSchema })

/** Serves watches: pull requests that agents fix and the host merges without the user's involvement. */
export function servePrWatches(
  parts: ThreadParts,
  clock: Clock = systemClock,
): { routes: Route[]; close(): Promise<void> } {
  const { host } = parts
  const watcher = createPrWatcher(host, createWatchStore(host.store), watchedWorld(parts), clock)

  /** Throws if the user doesn't trust the project's files yet. Nobody can be asked when an agent starts. */
  async function requireTrust({ projectId }: PrWatch): Promise<void> {
    const project = host.catalog.project(projectId)
    if (project) await trustedPlace(locationHostPath(project.location))
  }

  function save(order: PrWatch) {
    if (!host.catalog.project(order.projectId)) throw notFound('This project no longer exists.')
    const watch = watcher.save(order)
    host.store.afterCommit(() => watcher.wake())
    return { watch }
  }
  const routes = [
    get('/api/pr-watches', 'session:read', ({ query }) => {
      const watch = watcher.find(query.get('projectId') ?? '', Number(query.get('prNumber')))
      return { watch: watch ?? null }
    }),
    post('/api/pr-watches', 'session:operate', '4 MB', OrderSchema, async ({ body, commit }) => {
      await requireTrust(body)
      return commit(() => save(body))
    }),
    post('/api/pr-watches/scoped', 'session:operate', '4 MB', ScopedOrderSchema, async ({ body, commit }) => {
      await requireTrust(body)
      return commit(() => save(body))
    }),
    post('/api/pr-watches/check', 'session:operate', '64 KB', OnPrSchema, ({ body }) =>
      watcher.checkPullRequest(body.projectId, body.prNumber),
    ),
    post(
      '/api/pr-watches/agent',
      'session:operate',
      '4 MB',
      AgentSchema,
      ({ body: { projectId, ...agent } }) => watcher.changeAgent(projectId, agent),
    ),
    remove('/api/pr-watches', 'session:operate', '4 MB', OnPrSchema, ({ body }) =>
      watcher.remove(body.projectId, body.prNumber),
    ),
  ]
  return { routes, close: () => watcher.close() }
}

function watchedWorld(parts: ThreadParts): WatchWorld {
  const { host, agents } = parts
  const reach = ({ location }: Project, { headBranch: branch, reviewScope }: PrWatch) =>
    reachForge(host, {
      projectLocation: location,
      branch,
      forgeRepository: reviewScope?.repository,
      forgeAccount: reviewScope?.account,
    })
  return {
    async read(project, watch) {
      const forge = await reach(project, watch)
      const [read, threads] = await Promise.all([
        readDetails(forge, watch.prNumber),
        readThreads(forge, watch.prNumber),
      ])
      return restrictMembersToWriters(forge, { ...read, threads, viewer: forge.account.login })
    },
    async merge(project, watch, terms) {
      const forge = await reach(project, watch)
      const remote = forge.fork?.remote ?? forge.remote
      await requireNothingLeftOut(project, { remote, headBranch: watch.headBranch })
      await mergePullRequest(forge, watch.prNumber, { ...terms, admin: false })
    },
    async isInUse(project, { headBranch }) {
      const checkout = await findCheckout(project, headBranch)
      if (!checkout) return false
      const isThere = (path: string | undefined) =>
        path === undefined ? checkout.isMain : isSamePath(path, checkout.path)
      const active = host.catalog
        .threadsOf(project.id)
        .filter(({ worktreePath, status }) => isTurnActiveStatus(status) && isThere(worktreePath))
      const isAsking = active.some(({ status }) => status === 'needs_approval' || status === 'needs_reply')
      return isAsking ? 'asks' : active.length > 0
    },
    async checkout(project, watch, signal) {
      const { remote, fork } = await reach(project, watch)
      const { headBranch } = watch
      return checkoutOfBranch(host, project, { remote: fork?.remote ?? remote, headBranch, signal })
    },
    work: createThreadWork(parts),
    putAway: (run) => host.store.transaction(() => putRunThreadAway(parts, run, new Date().toISOString())),
    isPlanUsedUp: (kind, error) => isPlanUsedUp(host.store, kind, error),
    isAgentThere: (kind) => agents.find(kind) !== undefined,
  }
}
