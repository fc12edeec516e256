import { randomUUID } from 'node:crypto'
import { isAbsolute, relative } from 'node:path'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import {
  isTurnActiveStatus,
  type Thread,
  type ThreadStatus,
} from '../../renderer/contracts/records/threads/thread.ts'
import { permissionsOf, type ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { errorItem } from '../agents/updateMapper.ts'
import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { newThread } from '../threads/newThread.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import type { RunEnd, RunRequest } from './performRun.ts'
import { runConfig } from './runConfig.ts'
import type { StoredSchedule } from './scheduleStore.ts'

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
    if (status !== 'needs_approval' && status !== 'needs_reply')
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
    if (config) feed.update(threadId, { config })
    writeHostValue(host.store, USUAL_CONFIGS, others)
  }

  /** Nobody was there to see it, and the prompt may stand without an answer. */
  function sayWhyStopped(threadId: string, { status, error }: RunEnd): void {
    const message = status === 'cancelled' ? 'The scheduled run was stopped.' : error
    if (message) warn(threadId, message)
  }

  // The last host may have been killed during a run.
  Object.keys(usualConfigs()).forEach(restoreConfig)

  return async ({ schedule, threadId, runId = randomUUID(), place, signal, onPrompted }) => {
    const isHeartbeat = schedule.automation.mode.kind === 'heartbeat'
    const target = isHeartbeat ? heartbeatTarget(host, schedule, threadId) : undefined
    // Who lets an agent work in a thread has decided there what it may do. Nobody is asked during a run.
    const config = runConfig(
      target ? { ...schedule, config: { ...schedule.config, ...permissionsOf(target.config) } } : schedule,
      agents,
    )
    const thread = target ?? ownThread(host, schedule, threadId, config, place)
    if (isTurnActiveStatus(thread.status)) {
      return { status: 'skipped', stopReason: 'target-busy', summary: 'The thread was busy.' }
    }
    const messageId = `user-${runId}`
    releaseLastThread(schedule.id)
    if (!isHeartbeat) lastRuns.set(schedule.id, { threadId, messageId })

    feed.flush()
    const turn = watchTurn(host, threadId, signal, onPrompted)
    try {
      host.store.transaction(() => {
        host.catalog.saveThread(thread)
        // The last host ended before its agent had the message.
        histories.items.remove(threadId, [messageId])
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
      return withReport(parts, threadId, messageId, end)
    } finally {
      turn.stopWatching()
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

/** Its listener runs while an event is being handed out, and so must publish none. */
function watchTurn(host: HostContext, threadId: string, signal: AbortSignal, onPrompted: () => void) {
  const stops: (() => void)[] = []
  const ended = new Promise<RunEnd>((resolve) => {
    let turnState: string | undefined
    let isPrompted = false
    let hasBegun = false
    const onEvent = host.events.subscribe(({ event }) => {
      if (event.type === 'thread-runtime-events-multi') {
        for (const told of event.batches.flatMap((batch) =>
          batch.threadId === threadId ? batch.events : [],
        )) {
          if (told.type === 'turn.completed') turnState = told.state
          if (told.type !== 'turn.started' || isPrompted) continue
          isPrompted = true
          onPrompted()
        }
      } else if (event.type === 'thread-state' && event.threadId === threadId) {
        // Until then, the thread still tells how its turn before ended.
        hasBegun ||= isTurnActiveStatus(event.status)
        const end = hasBegun && endOf(event.status, turnState, event.errorMessage)
        if (end) resolve(end)
      }
    })
    const onRemoved = host.signals.onThreadRemoved((id) => {
      if (id === threadId) resolve({ status: 'interrupted', stopReason: 'thread-exited' })
    })
    signal.addEventListener('abort', () => resolve({ status: 'cancelled' }))
    stops.push(onEvent, onRemoved)
  })
  return { ended, stopWatching: () => stops.forEach((stop) => stop()) }
}

function endOf(
  status: ThreadStatus,
  turnState: string | undefined,
  error: string | undefined,
): RunEnd | undefined {
  // The question stays open in the thread, where the user can still answer it.
  if (status === 'needs_approval') return { status: 'interrupted', stopReason: 'approval-required' }
  if (status === 'needs_reply') return { status: 'interrupted', stopReason: 'reply-required' }
  if (status === 'error') return { status: 'failed', error: error ?? 'The agent failed without saying why.' }
  if (isTurnActiveStatus(status)) return undefined
  if (turnState === 'completed') return { status: 'succeeded' }
  return { status: 'interrupted', stopReason: status === 'inactive' ? 'thread-exited' : 'interrupted' }
}

/** Adds what the agent said last and which files it edited. */
function withReport(
  { host, histories, threads }: ThreadParts,
  threadId: string,
  messageId: string,
  end: RunEnd,
): RunEnd {
  const start = histories.items.get(threadId, messageId)?.position
  if (start === undefined || !host.catalog.thread(threadId)) return end
  const folder = locationHostPath(threads.locationOf(threadId))
  const files = new Set<string>()
  const reported = { ...end }
  let hasBegun = false
  for (const { item, position } of histories.items.backwards(threadId)) {
    if (position <= start) break
    const { type, payload, streams, parentItemId } = item
    hasBegun ||= type !== 'error'
    if (type === 'assistant_message' && !parentItemId) {
      reported.summary ||= streams.assistant_text?.trim().slice(0, SUMMARY_LENGTH)
    } else if (type === 'file_change' && payload.status === 'success') {
      const changes = (payload.changes ?? [payload]) as { path?: string }[]
      for (const { path } of changes) if (path) files.add(shortPath(folder, path))
    } else if (type === 'error' && payload.reason && reported.status === 'succeeded') {
      // A refusal or a limit of the model ends the turn in the ordinary way, but the work is not done.
      Object.assign(reported, { status: 'failed', error: payload.message })
    }
  }
  // Without a network or a login, agents fail before they have done anything.
  if (end.status === 'failed' && !hasBegun) reported.stopReason = 'agent-unavailable'
  if (end.stopReason?.endsWith('-required'))
    reported.summary ||= 'The agent asked for you. Open the thread to answer.'
  return { ...reported, changedFiles: [...files].sort() }
}

function shortPath(folder: string, path: string): string {
  const within = isAbsolute(path) ? relative(folder, path) : path
  return within.startsWith('..') ? path : within
}
