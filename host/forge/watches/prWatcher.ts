import { randomUUID } from 'node:crypto'
import { normalizeScheduleAutomation } from '../../../renderer/contracts/records/automation/schedule.ts'
import type { PrWatch } from '../../../renderer/contracts/records/automation/prWatch.ts'
import type { PrMergeMethod } from '../../../renderer/contracts/records/git/pullRequest.ts'
import { mergeThreadStatusAttention } from '../../../renderer/contracts/records/threads/mergeThreadStatusAttention.ts'
import type { Project } from '../../../renderer/contracts/records/projects/project.ts'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import type { RunEnd, RunRequest } from '../../schedules/performRun.ts'
import type { Clock } from '../../schedules/scheduler.ts'
import { isForgeRefusal } from '../callForge.ts'
import {
  CHECKS,
  countCheckFixes,
  countCommentFixes,
  hasGivenUpChecks,
  isHeadByOther,
  isHeadByProgram,
  listOld,
  outlastsHead,
  planWatch,
  remarkFailure,
  type SeenPullRequest,
  sortOwnReplies,
} from './planWatch.ts'
import type { StoredWatch, WatchStore } from './watchStore.ts'

export const POLL_MS = 30_000
const MINUTE_MS = 60_000
const LONGEST_REST_MS = 4 * 60 * MINUTE_MS
/**
 * The delay before a retry if the user has to do something on this machine first, such as pushing commits.
 * The forge may never report that this was done.
 */
const REST_FOR_USER_MS = 4 * MINUTE_MS
const WAIT_FOR_USER = new Set(['folder_not_trusted', 'unpushed_commits', 'uncommitted_changes'])

type Checkout = NonNullable<RunRequest['place']> & {
  /** Whether the project's setup script failed in the new worktree. */
  isSetupFailed?: boolean
}

const SETUP_FAILED = 'The setup script failed in the new worktree.'
const STOPPED = 'The agent was stopped before it finished.'
const TRIED_AGAIN = 'Another agent is sent later.'
const ASKS = 'An agent on this branch is waiting for your answer.'
const GIVEN_UP =
  'Agents have tried many times to fix the checks. Look at them yourself, or turn the automation off and on to let agents continue.'

type FixEnd = {
  fixError?: string | undefined
  failure?: string | undefined
  /**
   * Whether the agent couldn't work for reasons unrelated to the task, such as a missing
   * sign-in or an exhausted plan.
   */
  couldNotWork?: boolean
  /** Whether the agent changed files. Missing if no thread was started. */
  thread?: 'changed' | 'unchanged'
  waitsForUser?: boolean
}

/** What the watcher needs from the rest of the host. Replaced in tests. */
export type WatchWorld = {
  read(project: Project, watch: PrWatch): Promise<SeenPullRequest>
  /** Merges the pull request, unless `isStillWanted` returns false once the forge is ready. */
  merge(
    project: Project,
    watch: PrWatch,
    terms: { expectedHeadSha: string; method: PrMergeMethod; isStillWanted(): boolean },
  ): Promise<void>
  /** Whether another agent is working in the branch's checkout, or waits there for an answer (`asks`). */
  isInUse(project: Project, watch: PrWatch): Promise<boolean | 'asks'>
  /** Prepares the folder in which an agent can work on the branch. */
  checkout(project: Project, watch: PrWatch, signal: AbortSignal): Promise<Checkout>
  work(request: RunRequest): Promise<RunEnd>
  /** Marks the run's thread as done, unless the user has continued it. */
  putAway(run: { id: string; threadId: string }): void
  /** Whether this error of an agent means that the user's account has reached a usage limit. */
  isPlanUsedUp(kind: string, error: string): boolean
  isAgentThere(kind: string): boolean
}

/**
 * Checks the watched pull requests regularly, starts agents to fix them, and merges them. The reason for
 * starting an agent is stored before the agent gets its prompt, so that a restart doesn't repeat the work.
 */
export function createPrWatcher(
  host: Pick<HostContext, 'catalog' | 'signals' | 'settings' | 'log'>,
  records: WatchStore,
  world: WatchWorld,
  clock: Clock,
) {
  const looks = new Map<string, Promise<void>>()
  const fixes = new Map<string, { threadId: string; stop: AbortController; ended: Promise<void> }>()
  let cancelTimer = () => {}
  let isClosed = false

  function wakeIn(delayMs: number): void {
    cancelTimer()
    if (!isClosed && records.all().length > 0) cancelTimer = clock.after(delayMs, () => void checkAll())
  }

  async function checkAll(): Promise<void> {
    // Check one after another: no user is waiting, and the forge limits requests.
    for (const { watch } of records.all())
      if (!isClosed) await checkPullRequest(watch.projectId, watch.prNumber)
    wakeIn(POLL_MS)
  }

  /** Checks one pull request. Never rejects: errors are stored in the watch. */
  function checkPullRequest(projectId: string, prNumber: number): Promise<void> {
    const key = keyOf({ projectId, prNumber })
    const running = looks.get(key)
    if (running) return running
    const look = advance(projectId, prNumber)
      .catch((error: unknown) => {
        // Ignore these errors, because they are temporary, and the next check retries.
        if (isForgeRefusal(error, 'unreachable', 'timedOut', 'limited')) return
        change(projectId, prNumber, ({ watch }) => ({ watch: { ...watch, lastError: textOf(error) } }))
      })
      // On a full disk, storing the error fails as well. That must not stop further checks.
      .catch((error: unknown) => host.log('forge', `A watched pull request: ${textOf(error)}`))
      .finally(() => looks.delete(key))
    looks.set(key, look)
    return look
  }

  /** Updates the stored watch, which may have been changed or removed during an `await`. */
  function change(
    projectId: string,
    prNumber: number,
    next: (stored: StoredWatch) => Partial<StoredWatch>,
  ): StoredWatch | undefined {
    const stored = records.find(projectId, prNumber)
    if (!stored) return undefined
    const changed = { ...stored, ...next(stored) }
    records.save(changed)
    return changed
  }

  async function advance(projectId: string, prNumber: number): Promise<void> {
    const before = records.find(projectId, prNumber)
    const project = host.catalog.project(projectId)
    if (!before) return
    if (!project) return records.remove(projectId, prNumber)
    const seen = await world.read(project, before.watch)
    notifyWindows(before.watch, seen)
    const isInUse = await world.isInUse(project, before.watch)

    const { headSha } = seen.pr
    const isAgentAtWork = isInUse !== false || fixes.has(keyOf(before.watch))
    const lastTold = records.find(projectId, prNumber)?.watch.lastError
    const tell = (trouble: string | undefined) =>
      change(projectId, prNumber, ({ watch: now }) => ({
        watch: { ...now, lastError: now.lastError ?? trouble },
      }))
    const stored = change(projectId, prNumber, ({ watch, head, fixError, ...last }) => {
      const isByAgent = isAgentAtWork || last.wasInUse === true
      const isNewHead = head?.sha !== headSha
      const isOwnHead = isNewHead && !isHeadByProgram(seen) && !isHeadByOther(seen)
      const isPushedByUser = isOwnHead && !isByAgent
      // The user, or another of their agents, has pushed new commits, which may have solved the problem that
      // kept the last agents from working. So start the next agent without the usual delay.
      const isRestOver = isOwnHead && last.rest !== undefined
      const lastingError = isRestOver ? undefined : fixError
      const ownReplies = sortOwnReplies(last, seen, isByAgent)
      const commentFixes = countCommentFixes(last, { ownReplies, isPushedByUser })
      const checkFixes = countCheckFixes({ ...last, head }, seen, { isPushedByUser, now: clock.now() })
      const trouble = () =>
        remarkFailure(last, seen) ?? (hasGivenUpChecks({ checkFixes }) ? GIVEN_UP : undefined)
      return {
        watch: {
          ...watch,
          headBranch: seen.details.headBranch,
          lastError: lastingError ?? (activeThreadOf(watch) ? undefined : trouble()),
          activeThreadId: activeThreadOf(watch),
          blockedReason: blockedReasonOf(watch, seen),
        },
        wasInUse: isAgentAtWork,
        fixError: lastingError,
        ...(isRestOver && { rest: undefined }),
        checkFixes,
        commentFixes,
        ...listOld(last, seen),
        ownReplies,
        head:
          head && !isNewHead
            ? head
            : { sha: headSha, seenAt: clock.now(), handled: (head?.handled ?? []).filter(outlastsHead) },
      }
    })
    if (!stored) return
    const { watch } = stored
    const plan = planWatch(stored, seen, clock.now())
    if (plan.kind === 'end') return records.remove(projectId, prNumber)
    if (watch.blockedReason || watch.activeThreadId) return
    if (plan.kind === 'wait') return void tell(plan.trouble)
    // Another agent, often the one that opened the pull request, is still working on the branch, so wait. A
    // second agent would interfere with it, and a merge would leave out its next changes.
    if (isInUse) return void tell(isInUse === 'asks' ? ASKS : undefined)
    if (plan.kind === 'fix') {
      const restMs = (stored.rest?.until ?? 0) - clock.now()
      // A delay longer than the maximum was calculated while the system clock was ahead, so ignore it.
      const isResting = restMs > 0 && restMs <= LONGEST_REST_MS
      return isClosed || isResting ? undefined : startFix(project, stored, headSha, plan)
    }
    // The forge takes a while to answer the request to merge. Until then, keep showing why it refused the
    // last one.
    if (lastTold !== ASKS) tell(lastTold)
    const { prMergeMethod } = host.settings.read()
    const allowed = seen.pr.source?.capabilities.mergeMethods
    const method = allowed && !allowed.includes(prMergeMethod) ? allowed[0] : prMergeMethod
    const isStillWanted = () => records.find(projectId, prNumber)?.watch.autoMerge === true
    await world.merge(project, watch, { expectedHeadSha: headSha, method: method ?? 'merge', isStillWanted })
    const after = await world.read(project, watch)
    notifyWindows(watch, after)
    if (after.pr.state === 'merged') return records.remove(projectId, prNumber)
    if (!isStillWanted()) return
    // Keep watching, because the forge may only have put the pull request into its merge queue, which can
    // still reject it.
    change(projectId, prNumber, ({ head, watch: now }) => ({
      head: head && { ...head, wasQueued: true },
      watch: { ...now, lastError: undefined },
    }))
  }

  function startFix(
    project: Project,
    { watch }: StoredWatch,
    headSha: string,
    plan: { causes: readonly string[]; prompt: string },
  ): void {
    const { projectId, prNumber, agentKind, config } = watch
    const key = keyOf(watch)
    const counter = plan.causes.includes(CHECKS) ? 'checkFixes' : 'commentFixes'
    const [threadId, runId] = [randomUUID(), randomUUID()]
    const stop = new AbortController()
    const note = (next: (stored: StoredWatch) => Partial<StoredWatch>) => change(projectId, prNumber, next)
    // Marks the reasons for which this agent was started as handled. Checks of newer commits still count as
    // unhandled.
    const noteCause = () =>
      note(({ head, failures }) => {
        const handled = head?.sha === headSha ? plan.causes : plan.causes.filter(outlastsHead)
        return {
          head: head && { ...head, handled: [...head.handled, ...handled] },
          // Store a failure in advance, in case the host is killed. It is overwritten when the agent has
          // finished.
          failures: withFailure(failures, STOPPED),
        }
      })
    const withFailure = (failures: StoredWatch['failures'], failure: string | undefined) => ({
      ...Object.fromEntries(Object.entries(failures ?? {}).filter(([cause]) => !plan.causes.includes(cause))),
      ...(failure !== undefined && Object.fromEntries(plan.causes.map((cause) => [cause, failure]))),
    })
    note((stored) => ({
      fixError: undefined,
      wasInUse: true,
      [counter]: (stored[counter] ?? 0) + 1,
      watch: { ...stored.watch, activeThreadId: threadId },
    }))

    async function fix(): Promise<FixEnd> {
      const { isSetupFailed, ...place } = await world.checkout(project, watch, stop.signal)
      // The host is shutting down, and a new agent would delay that. The fix starts again after the restart.
      if (stop.signal.aborted) return {}
      // Don't start the agent if the watch has ended. Setting up the worktree takes minutes, in which the
      // user may have disabled the watch or merged the pull request.
      if (!records.find(projectId, prNumber)) return {}
      const end = await world.work({
        threadId,
        runId,
        place,
        signal: stop.signal,
        onPrompted: noteCause,
        onAnswered: (last) => note(({ failures }) => ({ failures: withFailure(failures, failureOf(last)) })),
        schedule: {
          id: `pull-request:${key}`,
          name: plan.causes.includes(CHECKS)
            ? `Fix the checks of #${prNumber}`
            : `Answer the review of #${prNumber}`,
          prompt: isSetupFailed
            ? `${plan.prompt}\n\n${SETUP_FAILED} Something may be missing there.`
            : plan.prompt,
          agentKind,
          projectId,
          config,
          recurrence: { kind: 'interval', every: 1, unit: 'days' },
          automation: normalizeScheduleAutomation(undefined),
          enabled: true,
          nextRunAt: null,
          iterations: 0,
        },
      })
      // A run also ends when the agent asks the user a question. Treat it as unfinished,
      // since the answer may never come.
      return {
        fixError: end.status === 'failed' ? end.error : isSetupFailed ? SETUP_FAILED : undefined,
        failure: failureOf(end),
        couldNotWork:
          end.status === 'failed' &&
          (end.stopReason === 'agent-unavailable' ||
            end.isServiceLost === true ||
            world.isPlanUsedUp(agentKind, end.error ?? '')),
        thread: end.changedFiles?.length ? 'changed' : 'unchanged',
      }
    }
    /** Records that the pull request still needs work, and delays the next agent. */
    const leaveOpen = (
      { head, rest, ...now }: StoredWatch,
      { waitsForUser, thread }: FixEnd,
    ): Partial<StoredWatch> => {
      const tries = waitsForUser ? 0 : (rest?.tries ?? 0) + 1
      const restMs = waitsForUser ? REST_FOR_USER_MS : Math.min(MINUTE_MS * 4 ** (tries - 1), LONGEST_REST_MS)
      return {
        head: head && { ...head, handled: head.handled.filter((cause) => !plan.causes.includes(cause)) },
        [counter]: Math.max(0, (now[counter] ?? 0) - 1),
        rest: {
          tries,
          until: clock.now() + restMs,
          isShown: !waitsForUser && (thread !== undefined || rest?.isShown === true),
        },
      }
    }
    const ended = fix()
      .catch((error: unknown): FixEnd => {
        if (stop.signal.aborted) return {}
        const waitsForUser = error instanceof HostError && WAIT_FOR_USER.has(error.code)
        const failure = waitsForUser ? undefined : textOf(error)
        return { fixError: textOf(error), failure, couldNotWork: true, waitsForUser }
      })
      .then((end) => {
        const { fixError: error, failure, couldNotWork, thread } = end
        fixes.delete(key)
        const isRepeated = couldNotWork && records.find(projectId, prNumber)?.rest?.isShown === true
        const fixError = error && couldNotWork ? `${error}\n${TRIED_AGAIN}` : error
        note((now) => ({
          ...(couldNotWork ? leaveOpen(now, end) : { rest: undefined }),
          fixError,
          failures: withFailure(now.failures, failure),
          watch: { ...now.watch, lastError: fixError, activeThreadId: activeThreadOf(now.watch) },
        }))
        // The user has seen the first failure. Hide repeated ones, or a week without a sign-in would leave a
        // failed thread every four hours. Threads with changed files stay visible.
        if (isRepeated && thread === 'unchanged') world.putAway({ id: runId, threadId })
      })
    fixes.set(key, { threadId, stop, ended })
  }

  /** Returns the watch's thread as long as its agent is working or waits for the user. */
  function activeThreadOf({ activeThreadId, ...watch }: PrWatch): string | undefined {
    if (activeThreadId === undefined || fixes.has(keyOf(watch))) return activeThreadId
    const thread = host.catalog.thread(activeThreadId)
    const status = thread && mergeThreadStatusAttention(thread.status, thread.attention)
    const isOpen = status === 'working' || status === 'needs_approval' || status === 'needs_reply'
    return isOpen ? activeThreadId : undefined
  }

  function blockedReasonOf(watch: PrWatch, { pr }: SeenPullRequest): string | undefined {
    const isSame = (other: PrWatch) =>
      other.prNumber === watch.prNumber &&
      other.reviewScope?.repository === watch.reviewScope?.repository &&
      other.reviewScope !== undefined
    // Several projects may share a repository, and watch the same pull request. Only the first watch is
    // active.
    const [first] = records.all().filter((stored) => isSame(stored.watch))
    if (first && first.watch.projectId !== watch.projectId) return 'duplicate-project-watches'
    if (!world.isAgentThere(watch.agentKind)) return 'agent-unavailable'
    return pr.isCrossRepository ? 'fork' : undefined
  }

  function notifyWindows(watch: PrWatch, { pr, details }: SeenPullRequest): void {
    const { projectId, prNumber, headBranch, worktreePath } = watch
    const value = { projectId, prNumber, headBranch, worktreePath, pr, details }
    host.signals.notifyWindows({ name: 'onPrWatchStatus', value })
  }

  wakeIn(0)

  return {
    find: (projectId: string, prNumber: number) => records.find(projectId, prNumber)?.watch,
    /** Saves a watch. If it exists already, only its settings change, and its history is kept. */
    save(order: PrWatch): PrWatch {
      const before = records.find(order.projectId, order.prNumber)
      const { lastError } = before?.watch ?? {}
      // If the user disables and re-enables the watch, keep its running agent, so that no second one
      // starts in the same checkout.
      const activeThreadId = fixes.get(keyOf(order))?.threadId ?? before?.watch.activeThreadId
      const watch = { ...order, ...(lastError && { lastError }), ...(activeThreadId && { activeThreadId }) }
      // Retry immediately, since the user may have signed in or chosen another agent.
      records.save({ ...before, rest: undefined, watch })
      return watch
    },
    /** Stops watching. A running agent continues, since its thread belongs to the user. */
    remove: (projectId: string, prNumber: number) => records.remove(projectId, prNumber),
    changeAgent(projectId: string, agent: Pick<PrWatch, 'agentKind' | 'config'>): void {
      for (const stored of records.all())
        if (stored.watch.projectId === projectId)
          records.save({ ...stored, rest: undefined, watch: { ...stored.watch, ...agent } })
    },
    checkPullRequest,
    wake: () => wakeIn(0),
    async close(): Promise<void> {
      isClosed = true
      cancelTimer()
      for (const { stop } of fixes.values()) stop.abort()
      await Promise.all([...looks.values(), ...Array.from(fixes.values(), ({ ended }) => ended)])
    },
  }
}

const failureOf = ({ status, error }: RunEnd) => (status === 'succeeded' ? undefined : (error ?? STOPPED))
const keyOf = ({ projectId, prNumber }: Pick<PrWatch, 'projectId' | 'prNumber'>) => `${projectId}#${prNumber}`
const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
