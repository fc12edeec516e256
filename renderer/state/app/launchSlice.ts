import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { FollowUp } from '../../contracts/records/threads/runtimeEvent.ts'
import { dropKey, setOrDrop } from './recordKeys.ts'
import { type Slice, unchanged } from './slice.ts'

export type LaunchProviderSwitch = {
  fromAgentKind: string
  handoffItemId?: string
  contextStrategy?: string
  /** Called when the launch has failed, to return the thread to its previous agent. */
  onRefused?: () => void
}

/**
 * A request to start a thread's agent. The thread's pane carries it out once. An empty prompt resumes the
 * session.
 */
export type PendingThreadLaunch = {
  prompt: string
  segments?: PromptSegment[]
  userMessageItemId?: string
  providerSwitch?: LaunchProviderSwitch
  /** Set if the thread continues the work of another thread, which the user has mentioned in the prompt. */
  mentionHandoff?: true
}

export type LaunchState = {
  /**
   * The prompt of each thread waiting to be launched. A thread in this map or in `connectingThreadIds` is
   * already starting, and must not be started again.
   */
  pendingThreadLaunches: Record<string, string>
  pendingLaunchSegments: Record<string, PromptSegment[]>
  pendingLaunchUserMessageItemIds: Record<string, string>
  pendingLaunchProviderSwitches: Record<string, LaunchProviderSwitch>
  pendingLaunchMentionHandoffs: Record<string, true>
  /** Maps a thread id to the token of its current connection attempt. */
  connectingThreadIds: Record<string, string>
  /**
   * Recently shown threads whose agents run in a terminal, newest first. Their panes stay mounted while
   * hidden, so that they reappear quickly.
   */
  keepAlivePaneIds: string[]
  /** The message that each thread's agent will read while it works, as last reported by the host. */
  pendingSteerByThreadId: Record<string, FollowUp>
}

export type LaunchSlice = LaunchState & {
  queueThreadLaunch: (
    threadId: string,
    prompt: string,
    segments?: PromptSegment[],
    userMessageItemId?: string,
    options?: { providerSwitch?: LaunchProviderSwitch; mentionHandoff?: boolean },
  ) => void
  /** Removes and returns a thread's pending launch, so that only one pane performs it. */
  consumeThreadLaunch: (threadId: string) => PendingThreadLaunch | null
  /**
   * While the user switches a thread to another agent, prevents outdated data from the host from undoing the
   * switch. Returns a function that ends this.
   */
  holdProviderSwitch: (threadId: string, fromAgentKind: string) => () => void
  beginThreadConnecting: (threadId: string) => string
  /**
   * Marks the thread as no longer connecting. Does nothing if a newer connection attempt has replaced the one
   * with this token.
   */
  finishThreadConnecting: (threadId: string, token: string) => void
  setPendingSteer: (threadId: string, pending: FollowUp | null) => void
  clearPendingSteer: (threadId: string, steerId: string) => void
  clearAllPendingSteer: (threadId: string) => void
}

export const createLaunchSlice: Slice<LaunchSlice> = (set, get, env) => ({
  pendingThreadLaunches: {},
  pendingLaunchSegments: {},
  pendingLaunchUserMessageItemIds: {},
  pendingLaunchProviderSwitches: {},
  pendingLaunchMentionHandoffs: {},
  connectingThreadIds: {},
  keepAlivePaneIds: [],
  pendingSteerByThreadId: {},

  queueThreadLaunch: (threadId, prompt, segments, userMessageItemId, options = {}) => {
    const { providerSwitch, mentionHandoff } = options
    set((state) => ({
      pendingThreadLaunches: { ...state.pendingThreadLaunches, [threadId]: prompt },
      pendingLaunchSegments: setOrDrop(state.pendingLaunchSegments, threadId, segments),
      pendingLaunchUserMessageItemIds: setOrDrop(
        state.pendingLaunchUserMessageItemIds,
        threadId,
        userMessageItemId,
      ),
      pendingLaunchProviderSwitches: setOrDrop(state.pendingLaunchProviderSwitches, threadId, providerSwitch),
      pendingLaunchMentionHandoffs: setOrDrop(
        state.pendingLaunchMentionHandoffs,
        threadId,
        mentionHandoff || undefined,
      ),
    }))
  },

  consumeThreadLaunch: (threadId) => {
    const state = get()
    const prompt = state.pendingThreadLaunches[threadId]
    if (prompt === undefined) return null
    const segments = state.pendingLaunchSegments[threadId]
    const userMessageItemId = state.pendingLaunchUserMessageItemIds[threadId]
    const providerSwitch = state.pendingLaunchProviderSwitches[threadId]
    const mentionHandoff = state.pendingLaunchMentionHandoffs[threadId]
    set({
      pendingThreadLaunches: dropKey(state.pendingThreadLaunches, threadId),
      pendingLaunchSegments: dropKey(state.pendingLaunchSegments, threadId),
      pendingLaunchUserMessageItemIds: dropKey(state.pendingLaunchUserMessageItemIds, threadId),
      pendingLaunchProviderSwitches: dropKey(state.pendingLaunchProviderSwitches, threadId),
      pendingLaunchMentionHandoffs: dropKey(state.pendingLaunchMentionHandoffs, threadId),
    })
    return {
      prompt,
      ...(segments && { segments }),
      ...(userMessageItemId && { userMessageItemId }),
      ...(providerSwitch && { providerSwitch }),
      ...(mentionHandoff && { mentionHandoff }),
    }
  },

  holdProviderSwitch: (threadId, fromAgentKind) => {
    const held: LaunchProviderSwitch = { fromAgentKind }
    set((state) => ({
      pendingLaunchProviderSwitches: { ...state.pendingLaunchProviderSwitches, [threadId]: held },
    }))
    return () => {
      set((state) =>
        state.pendingLaunchProviderSwitches[threadId] === held
          ? { pendingLaunchProviderSwitches: dropKey(state.pendingLaunchProviderSwitches, threadId) }
          : unchanged,
      )
    }
  },

  beginThreadConnecting: (threadId) => {
    const token = env.newId()
    set((state) => ({ connectingThreadIds: { ...state.connectingThreadIds, [threadId]: token } }))
    return token
  },
  finishThreadConnecting: (threadId, token) => {
    set((state) =>
      state.connectingThreadIds[threadId] === token
        ? { connectingThreadIds: dropKey(state.connectingThreadIds, threadId) }
        : unchanged,
    )
  },
  setPendingSteer: (threadId, pending) => {
    set((state) => ({ pendingSteerByThreadId: setOrDrop(state.pendingSteerByThreadId, threadId, pending) }))
  },
  clearPendingSteer: (threadId, steerId) => {
    set((state) =>
      state.pendingSteerByThreadId[threadId]?.id === steerId
        ? { pendingSteerByThreadId: dropKey(state.pendingSteerByThreadId, threadId) }
        : unchanged,
    )
  },
  clearAllPendingSteer: (threadId) => {
    set((state) => ({ pendingSteerByThreadId: dropKey(state.pendingSteerByThreadId, threadId) }))
  },
})
