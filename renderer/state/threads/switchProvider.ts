/*
 * Builds one patch that moves a thread to another agent, configuration or view. The row starts
 * over as launching, its pending configuration is cleared, and the records named in `ofTheSession`
 * lose their entry for the thread. `thread` must be the very object held in `state.threads`,
 * because the row is replaced by identity: with a copy, the records would be cleared but the old
 * row would stay.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { PresentationMode, ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { dropKey, setKey, withFields } from '../app/recordKeys.ts'
import type { AppState } from '../app/types.ts'
import { withPending } from './pendingThread.ts'
import { starting } from './threadStatus.ts'

export type ProviderSwitch = {
  agentKind: string
  agentInstanceId?: string | undefined
  config: ThreadConfig
  presentationMode: PresentationMode
}

/**
 * Continues the thread with another agent. Drops what belonged to the old session, and keeps the
 * conversation.
 */
export function switchProvider(
  state: AppState,
  thread: Thread,
  target: ProviderSwitch,
  now: string,
): Partial<AppState> {
  // The source `server` exempts a row from `markInactiveOnLaunch`. A terminal thread gets no
  // source, so a restart can reset it.
  const switched = withFields(thread, {
    sessionRef: undefined,
    slashCommands: undefined,
    sessionConfigOptions: undefined,
    errorMessage: undefined,
    doneAt: undefined,
    agentKind: target.agentKind,
    agentInstanceId: target.agentInstanceId || undefined,
    config: target.config,
    presentationMode: target.presentationMode,
    threadStatusSource: target.presentationMode === 'terminal' ? undefined : 'server',
    ...starting,
    canResumeWithConfig: false,
    done: false,
    updatedAt: now,
    activeTurnStartedAt: now,
  })
  // Messages still being sent stay pending if only the configuration changes.
  const patch: Partial<AppState> = {
    threads: state.threads.map((held) => (held === thread ? switched : held)),
    pendingByThreadId: withPending(state.pendingByThreadId, thread.id, {
      config: undefined,
      ...(isOtherAgent(thread, target) && { launches: undefined }),
    }),
    lastRuntimeConfigByThreadId: setKey(state.lastRuntimeConfigByThreadId, thread.id, target.config),
  }
  for (const field of ofTheSession) {
    Object.assign(patch, { [field]: dropKey<unknown>(state[field], thread.id) })
  }
  return patch
}

/**
 * A missing `agentInstanceId` equals an empty one, so going from one to the other is no switch.
 */
function isOtherAgent(thread: Thread, target: ProviderSwitch): boolean {
  return (
    thread.agentKind !== target.agentKind ||
    (thread.agentInstanceId || '') !== (target.agentInstanceId || '') ||
    thread.presentationMode !== target.presentationMode
  )
}

/**
 * A record that belongs to the session must be listed here, or its entry for the thread outlives
 * the switch.
 */
const ofTheSession = [
  'runtimeLaunchConfigByThreadId',
  'threadMentionToolsAvailableByThreadId',
  'runtimeRequestsByThread',
  'runtimeContextByThread',
  'runtimeBackgroundTasksByThread',
  'pendingSteerByThreadId',
  'openSubAgentByThread',
  'runtimeOpenTurnByThread',
  'mcpLaunchCustomServerNamesByThreadId',
] as const satisfies (keyof AppState)[]
