import type { PromptSegment } from '../records/threads/promptSegment.ts'
import type { Thread } from '../records/threads/thread.ts'

/** The agent chosen for a side chat. */
export type SideChatSelection = Pick<Thread, 'agentKind' | 'agentInstanceId' | 'config'>

export type SideChatDraft = {
  prompt: string
  segments?: readonly PromptSegment[]
  selection?: SideChatSelection
}

/** One side chat. A thread has at most one. */
export type SideChatEntry = SideChatDraft & {
  /** The shell gives one where the opener has none. */
  id?: string
  /** The thread it branches from, as it was then. */
  source: Thread
  title: string
  context: null
  autoStart: boolean
  /** Its own thread, from the first message on. */
  existingThreadId?: string
  /** What the user was writing when a question took its place. The thread's composer gets it. */
  unsent?: SideChatDraft
}

export type SideChatRequest = SideChatEntry & { appendText?: string }

export type SideChatBinding = SideChatDraft & { id?: string; threadId?: string; thread?: Thread }

/** Where the side chats are, as the shell tells every window. */
export type WindowPanelStateMessage = {
  /** Only for the window that shows this composer. */
  composerInput?: { composerId: string; text: string }
  threadIds: string[]
  hiddenThreadIds: string[]
  panel?: SideChatEntry | null
  panels?: SideChatEntry[]
  detachedIds?: string[]
  /** Closed side chats whose threads are to be deleted. They are told again and again, also when that is done. */
  disposing?: SideChatEntry[]
  closedThreadId?: string
}

export const sideChatComposerId = (id: string): string => `side-chat:${id}`
