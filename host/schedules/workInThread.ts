import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { dirname, isAbsolute, relative } from 'node:path'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { isTurnActiveStatus, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { withPermissions, type ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { errorItem, isRetryNotice } from '../agents/updateMapper.ts'
import { isFolderDeleted, isInHome } from '../git/isFolderDeleted.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { newThread } from '../threads/newThread.ts'
import { requireThreadFolders } from '../threads/threadCommands.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import type { Outcome } from '../threads/turnOutcome.ts'
import { isNotTrusted } from '../trust/trustedFolders.ts'
import { type RunEnd, type RunRequest, waitsForUser } from './performRun.ts'
import { runConfig } from './runConfig.ts'
import { runMessageId } from './runMessage.ts'
import type { StoredSchedule } from './scheduleStore.ts'
import { watchTurn } from './watchTurn.ts'

const BUSY: RunEnd = { status: 'skipped', stopReason: 'target-busy', summary: 'The thread was busy.' }
const AWAY: ReadonlySet<string> = new Set(['thread_taken_back', 'worktree_leaving'])
const SUMMARY_LENGTH = 4000
const USUAL_CONFIGS = 'heartbeat-threads'

/**
 * Returns a function that sends the message of a scheduled run to its thread, and follows the turn to its
 * end.
 */
export function createThreadWork(parts: ThreadParts): (request: RunRequest) => Promise<RunEnd> {
  const { host, feed, agents, threads, histories } = parts
  /** The last thread that was created for each schedule, and the run's message there. Keyed by schedule. */
  const lastRuns = new Map<string, { threadId: string; messageId: string }>()

  /**
   * Ends the agent of the schedule's previous run, so that each schedule leaves at most one running. If the
   * user has continued in the thread, its agent stays.
   */
  function releaseLastThread(scheduleId: string): void {
    const last = lastRuns.get(scheduleId)
    if (!last || histories.items.latestOf(last.threadId, 'user_message')?.item.id !== last.messageId) return
    const status = host.catalog.thread(last.threadId)?.status
    const isAsking = status === 'needs_approval' || status === 'needs_reply'
    if (!isAsking && threads.requestItems(last.threadId).length === 0)
      return threads.closeIdle(Date.now(), last.threadId)
    threads
      .close(last.threadId)
      // The result of the previous run asks the user to answer the agent in this thread. That agent has just
      // been ended, so explain this in the thread.
      .then(() =>
        warn(last.threadId, 'The schedule ran again before you answered. Send a message to continue here.'),
      )
      .catch((error: unknown) => host.log('schedules', String(error)))
  }

  const warn = (threadId: string, message: string) =>
    feed.record(threadId, errorItem(threadId, { message, severity: 'warning' }))

  /**
   * The user's own configs of threads in which a heartbeat (a schedule in an existing thread) is running,
   * keyed by thread. The run changes the thread's model and effort, which are restored afterwards, so that
   * the user's own messages don't use those of the schedule.
   */
  const usualConfigs = () => readHostValue<Record<string, ThreadConfig>>(host.store, USUAL_CONFIGS) ?? {}

  function keepConfig({ id, config }: Thread): void {
    writeHostValue(host.store, USUAL_CONFIGS, { ...usualConfigs(), [id]: config })
  }

  function restoreConfig(threadId: string): void {
    const { [threadId]: config, ...others } = usualConfigs()
    if (config) threads.restoreConfig(threadId, config)
    writeHostValue(host.store, USUAL_CONFIGS, others)
  }

  /**
   * Shows in the thread why the run was stopped. The user wasn't there, and might otherwise find a prompt
   * without an answer.
   */
  function sayWhyStopped(threadId: string, { status, error }: RunEnd): void {
    const message = status === 'cancelled' ? 'The scheduled run was stopped.' : error
    if (message) warn(threadId, message)
  }

  /**
   * Removes the message of an earlier run together with its error. Otherwise, a used-up plan would fill the
   * user's conversation with the same message overnight.
   */
  function removeRunMessage(threadId: string, messageId: string): void {
    const removed: string[] = []
    for (const { item } of histories.items.backwards(threadId)) {
      if (removed.at(-1) === messageId) {
        const cut = { itemId: item.id, removedCompletedTurnAnchors: removed }
        return feed.recordNow(threadId, [{ type: 'runtime.truncated', threadId, ...cut }])
      }
      // Since the earlier run's message, the agent has done something, or the conversation has continued. So
      // keep the message.
      if (item.id !== messageId && !tellsNothing(item)) return
      removed.push(item.id)
    }
  }

  // Restore the configs of threads in which the host was killed during a run.
  Object.keys(usualConfigs()).forEach(restoreConfig)

  return async (request) => {
    const {
      schedule,
      threadId,
      runId = randomUUID(),
      replaces,
      place,
      signal,
      onPrompted,
      onAnswered,
    } = request
    const projectId = schedule.projectId ?? undefined
    const refusal = await requireThreadFolders(host, threadId, { projectId, ...place }).then(
      () => undefined,
      (error: unknown) => {
        if (isNotTrusted(error)) return error
        throw error
      },
    )
    if (signal.aborted) return { status: 'cancelled' }
    const isHeartbeat = schedule.automation.mode.kind === 'heartbeat'
    const target = isHeartbeat ? heartbeatTarget(host, schedule, threadId) : undefined
    // In an existing thread, the user has already chosen what the agent may do. So use the thread's
    // permissions instead of the schedule's.
    const config = runConfig(
      target ? { ...schedule, config: withPermissions(schedule.config, target.config) } : schedule,
      agents,
    )
    const thread = target ?? ownThread(host, schedule, threadId, config, place)
    // If the schedule's last message still waits for the user to trust the folder, don't add another one.
    const last = isHeartbeat ? thread : host.catalog.thread(lastRuns.get(schedule.id)?.threadId ?? '')
    const isAsking =
      refusal !== undefined && last?.attention === 'needs_reply' && !last.done && !last.archived
    if (isTurnActiveStatus(thread.status) || isAsking) return BUSY
    const messageId = runMessageId(runId)
    releaseLastThread(schedule.id)
    if (!isHeartbeat) lastRuns.set(schedule.id, { threadId, messageId })

    feed.flush()
    let outcome: Outcome | undefined
    const turn = watchTurn(host, threadId, signal, {
      // The message of a refused run only gets to an agent after the run has ended.
      onPrompted: refusal ? () => {} : onPrompted,
      onOver(told) {
        outcome = told
        // Restore the thread's config before the next message begins, because that may be the user's own
        // message, which must not use the schedule's settings.
        if (isHeartbeat) writeIfRoom(() => restoreConfig(threadId))
      },
    })
    const report = (end: RunEnd) => withReport(parts, threadId, messageId, end, outcome)
    let isFollowed = false
    try {
      host.store.transaction(() => {
        host.catalog.saveThread(thread)
        // If the host was killed before the agent got the message, the thread still contains the message from
        // that attempt. Remove it, because `launch` adds it again.
        histories.items.remove(threadId, [messageId])
        if (replaces) removeRunMessage(threadId, runMessageId(replaces))
        host.store.afterCommit(() => host.events.publish({ type: 'remote-threads-changed' }))
        const message = { prompt: schedule.prompt, config, userMessageItemId: messageId }
        if (refusal) threads.hold(thread, message)
        else threads.launch(thread, message)
        if (isHeartbeat) keepConfig(thread)
      })
      if (refusal) {
        // Nobody is there to be asked. The user gets the question when they send the message.
        onPrompted()
        threads.askBeforeSending(threadId, refusal.message)
      }
      const end: RunEnd = refusal
        ? { status: 'interrupted', stopReason: 'trust-required', summary: refusal.message }
        : await turn.ended
      // End the agent instead of just interrupting it: no user is there to notice if it doesn't stop.
      if (signal.aborted) {
        await threads.close(threadId)
        sayWhyStopped(threadId, signal.reason as RunEnd)
      }
      if (isHeartbeat) restoreConfig(threadId)
      isFollowed = onAnswered !== undefined && waitsForUser(end)
      if (isFollowed)
        ignoreFailure(turn.over.then((last) => onAnswered?.(report(last))).finally(turn.stopWatching))
      return report(end)
    } catch (error) {
      // The user is reverting the thread or deleting its worktree. That only takes a moment, and is no
      // failure of the task, so report that the thread was busy.
      if (error instanceof HostError && AWAY.has(error.code)) return BUSY
      // The host limits how many agents work at once. Reaching that limit isn't the task's fault, so report
      // that no agent was available.
      if (error instanceof HostError && error.code === 'resource_limit_reached')
        return { status: 'failed', error: error.message, stopReason: 'agent-unavailable' }
      throw error
    } finally {
      if (!isFollowed) turn.stopWatching()
    }
  }
}

function heartbeatTarget({ catalog }: HostContext, schedule: StoredSchedule, threadId: string): Thread {
  const thread = catalog.thread(threadId)
  if (!thread || thread.archived) throw new Error('The thread of this schedule was deleted or archived.')
  if (thread.agentKind !== schedule.agentKind || thread.presentationMode === 'terminal') {
    throw new Error('The thread of this schedule is no longer a chat with its agent.')
  }
  return thread
}

/**
 * Returns the thread of a scheduled run, or a new thread if the run has none yet. It has one if the host was
 * stopped while it started the agent, and now starts the run again.
 */
function ownThread(
  { catalog }: HostContext,
  schedule: StoredSchedule,
  id: string,
  config: ThreadConfig,
  place: RunRequest['place'],
): Thread {
  const { name: title, agentKind } = schedule
  const projectId = schedule.projectId ?? HOME_PROJECT_ID
  if (!catalog.project(projectId)) throw new Error('The project of this schedule no longer exists.')
  return (
    catalog.thread(id) ?? {
      ...newThread({ id, projectId, title, agentKind, config }, { ...place }),
      isTitleChosen: true,
    }
  )
}

/** Adds the agent's last message and the edited files to the report about a run. */
function withReport(
  { host: { catalog }, agents, histories }: ThreadParts,
  threadId: string,
  messageId: string,
  end: RunEnd,
  outcome: Outcome | undefined,
): RunEnd {
  const start = histories.items.get(threadId, messageId)?.position
  const thread = catalog.thread(threadId)
  const project = thread && catalog.project(thread.projectId)
  if (start === undefined || !project) return end
  // Don't use `threads.locationOf`, which throws while the worktree is being deleted.
  const folder = thread.worktreePath ?? locationHostPath(project.location)
  const files = new Set<string>()
  const reported = { ...end }
  // Whether the agent has begun with the task. If the model has refused the task, it must have read it, so
  // that counts as well.
  let hasBegun = outcome?.kind === 'unfinished'
  for (const { item, position } of histories.items.backwards(threadId)) {
    if (position <= start) break
    const { type, payload, streams, parentItemId } = item
    hasBegun ||= !tellsNothing(item)
    if (end.status === 'failed' && !hasBegun && isRetryNotice(item)) reported.isServiceLost = true
    if (type === 'assistant_message' && !parentItemId) {
      const said = streams.assistant_text?.trim() ?? ''
      reported.summary ||= said.length > SUMMARY_LENGTH ? `${said.slice(0, SUMMARY_LENGTH)}…` : said
    } else if (type === 'file_change' && payload.status === 'success') {
      const changes = (payload.changes ?? [payload]) as { path?: string }[]
      for (const { path } of changes) if (path) files.add(shortPath(folder, path))
    }
  }
  // If the agent failed before it did anything, the cause may be a missing network or sign-in, so a retry can
  // help. A retry is useless if the agent or the folder was deleted.
  const isGone = !agents.isKnown(thread.agentKind) || (isFolderDeleted(folder) && !isDiskMissing(folder))
  if (end.status === 'failed' && !hasBegun && !isGone) reported.stopReason = 'agent-unavailable'
  if (waitsForUser(end)) reported.summary ||= 'The agent needs your answer. Open the thread to reply.'
  return { ...reported, changedFiles: [...files].sort() }
}

/**
 * Whether the folder is missing because its disk isn't mounted, which leaves an empty parent folder. Inside
 * the user's home, an empty parent folder only means that the deleted project was the only one in it.
 */
function isDiskMissing(folder: string): boolean {
  try {
    return !isInHome(folder) && readdirSync(dirname(folder)).length === 0
  } catch {
    return false
  }
}

/**
 * Whether the timeline item shows no work of the agent: it is an error or an empty message. Some agents
 * repeat an error as their answer, and the host removes that text, which leaves an empty message.
 */
const tellsNothing = ({ type, payload, streams }: HostRuntimeItem): boolean =>
  type === 'error' ||
  (type === 'assistant_message' && !streams.assistant_text?.trim() && payload.content === undefined)

function shortPath(folder: string, path: string): string {
  const within = isAbsolute(path) ? relative(folder, path) : path
  return within.startsWith('..') ? path : within
}
