import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { dirname, isAbsolute, relative } from 'node:path'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { isTurnActiveStatus, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { permissionsOf, type ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { errorItem, isRetryNotice } from '../agents/updateMapper.ts'
import { isFolderDeleted, isInHome } from '../git/isFolderDeleted.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { newThread } from '../threads/newThread.ts'
import { reachFolders } from '../threads/threadCommands.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import type { Outcome } from '../threads/turnOutcome.ts'
import { type RunEnd, type RunRequest, waitsForUser } from './performRun.ts'
import { runConfig } from './runConfig.ts'
import { runMessageId } from './runMessage.ts'
import type { StoredSchedule } from './scheduleStore.ts'
import { watchTurn } from './watchTurn.ts'

const BUSY: RunEnd = { status: 'skipped', stopReason: 'target-busy', summary: 'The thread was busy.' }
const AWAY: ReadonlySet<string> = new Set(['thread_taken_back', 'worktree_leaving'])
const SUMMARY_LENGTH = 4000
const USUAL_CONFIGS = 'heartbeat-threads'

/** Puts runs into their threads like any other message, and follows them to the end of their turn. */
export function createThreadWork(parts: ThreadParts): (request: RunRequest) => Promise<RunEnd> {
  const { host, feed, agents, threads, histories } = parts
  /** By schedule: the last thread that was made for it, with the run's message. */
  const lastRuns = new Map<string, { threadId: string; messageId: string }>()

  /** A schedule leaves one agent behind, not one for each run. What the user has gone on with is theirs. */
  function releaseLastThread(scheduleId: string): void {
    const last = lastRuns.get(scheduleId)
    if (!last || histories.items.latestOf(last.threadId, 'user_message')?.item.id !== last.messageId) return
    const status = host.catalog.thread(last.threadId)?.status
    const isAsking = status === 'needs_approval' || status === 'needs_reply'
    if (!isAsking && threads.requestItems(last.threadId).length === 0)
      return threads.closeIdle(Date.now(), last.threadId)
    threads
      .close(last.threadId)
      // The run's result sends the user here to answer.
      .then(() => warn(last.threadId, 'The schedule ran again before it had an answer. Write to go on here.'))
      .catch((error: unknown) => host.log('schedules', String(error)))
  }

  const warn = (threadId: string, message: string) =>
    feed.record(threadId, errorItem(threadId, { message, severity: 'warning' }))

  /** By thread that a heartbeat is in now: what the user's own messages go by. A run's rights must not outlast it. */
  const usualConfigs = () => readHostValue<Record<string, ThreadConfig>>(host.store, USUAL_CONFIGS) ?? {}

  function keepConfig({ id, config }: Thread): void {
    writeHostValue(host.store, USUAL_CONFIGS, { ...usualConfigs(), [id]: config })
  }

  function restoreConfig(threadId: string): void {
    const { [threadId]: config, ...others } = usualConfigs()
    if (config) threads.restoreConfig(threadId, config)
    writeHostValue(host.store, USUAL_CONFIGS, others)
  }

  /** Nobody was there to see it, and the prompt may stand without an answer. */
  function sayWhyStopped(threadId: string, { status, error }: RunEnd): void {
    const message = status === 'cancelled' ? 'The scheduled run was stopped.' : error
    if (message) warn(threadId, message)
  }

  /** With its failure. A night without a plan would else fill the user's conversation with the same message. */
  function takeBack(threadId: string, messageId: string): void {
    const removed: string[] = []
    for (const { item } of histories.items.backwards(threadId)) {
      if (removed.at(-1) === messageId) {
        const cut = { itemId: item.id, removedCompletedTurnAnchors: removed }
        return feed.recordNow(threadId, [{ type: 'runtime.truncated', threadId, ...cut }])
      }
      // Somebody has gone on there.
      if (item.id !== messageId && !tellsNothing(item)) return
      removed.push(item.id)
    }
  }

  // The last host may have been killed during a run.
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
    await reachFolders(host, threadId, schedule.projectId ?? undefined)
    const isHeartbeat = schedule.automation.mode.kind === 'heartbeat'
    const target = isHeartbeat ? heartbeatTarget(host, schedule, threadId) : undefined
    // Who lets an agent work in a thread has decided there what it may do. Nobody is asked during a run.
    const config = runConfig(
      target ? { ...schedule, config: { ...schedule.config, ...permissionsOf(target.config) } } : schedule,
      agents,
    )
    const thread = target ?? ownThread(host, schedule, threadId, config, place)
    if (isTurnActiveStatus(thread.status)) return BUSY
    const messageId = runMessageId(runId)
    releaseLastThread(schedule.id)
    if (!isHeartbeat) lastRuns.set(schedule.id, { threadId, messageId })

    feed.flush()
    let outcome: Outcome | undefined
    const turn = watchTurn(host, threadId, signal, {
      onPrompted,
      onOver(told) {
        outcome = told
        // The next message may be the user's own.
        if (isHeartbeat) writeIfRoom(() => restoreConfig(threadId))
      },
    })
    const report = (end: RunEnd) => withReport(parts, threadId, messageId, end, outcome)
    let isFollowed = false
    try {
      host.store.transaction(() => {
        host.catalog.saveThread(thread)
        // The last host ended before its agent had the message.
        histories.items.remove(threadId, [messageId])
        if (replaces) takeBack(threadId, runMessageId(replaces))
        host.store.afterCommit(() => host.events.publish({ type: 'remote-threads-changed' }))
        threads.launch(thread, { prompt: schedule.prompt, config, userMessageItemId: messageId })
        if (isHeartbeat) keepConfig(thread)
      })
      const end = await turn.ended
      // Asking it to stop would not do: nobody is there to see that it doesn't.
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
      // Its user takes it back to an earlier message, or deletes its worktree. That takes a moment and is no fault of the task.
      if (error instanceof HostError && AWAY.has(error.code)) return BUSY
      // Nor is it one that others fill this machine at the moment.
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

/** It exists already when the host was ended while the agent started. */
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

/** Adds what the agent said last and which files it edited. */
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
  // Its worktree may be on its way out, and take no agents any more.
  const folder = thread.worktreePath ?? locationHostPath(project.location)
  const files = new Set<string>()
  const reported = { ...end }
  // A model that refuses has read the task.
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
  // Without a network or a login, agents fail before they have done anything. What was deleted does not come back by itself.
  const isGone = !agents.isKnown(thread.agentKind) || (isFolderDeleted(folder) && !isDiskMissing(folder))
  if (end.status === 'failed' && !hasBegun && !isGone) reported.stopReason = 'agent-unavailable'
  if (waitsForUser(end)) reported.summary ||= 'The agent asked for you. Open the thread to answer.'
  return { ...reported, changedFiles: [...files].sort() }
}

/** Where a disk was mounted, an empty folder stays until it comes back. At home it rather held this project alone. */
function isDiskMissing(folder: string): boolean {
  try {
    return !isInHome(folder) && readdirSync(dirname(folder)).length === 0
  } catch {
    return false
  }
}

/** Some agents give a failure as their answer first. That is blank once it has been taken back. */
const tellsNothing = ({ type, payload, streams }: HostRuntimeItem): boolean =>
  type === 'error' ||
  (type === 'assistant_message' && !streams.assistant_text?.trim() && payload.content === undefined)

function shortPath(folder: string, path: string): string {
  const within = isAbsolute(path) ? relative(folder, path) : path
  return within.startsWith('..') ? path : within
}
