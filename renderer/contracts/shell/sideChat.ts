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
  /** Assigned by the shell if the window that opens the side chat gives none. */
  id?: string
  /** The thread from which the side chat branches, as it was at that time. */
  source: Thread
  title: string
  context: null
  autoStart: boolean
  /** The side chat's own thread. It exists from the first message on. */
  existingThreadId?: string
  /**
   * The text that the user had typed but not sent when a new question was opened here. Once the side chat has
   * a thread, the text is moved to that thread's composer.
   */
  unsent?: SideChatDraft
}

export type SideChatRequest = SideChatEntry & { appendText?: string }

export type SideChatBinding = SideChatDraft & { id?: string; threadId?: string; thread?: Thread }

/** The state of all side chats, which the shell sends to every window. */
export type WindowPanelStateMessage = {
  /** Text for a composer. Only relevant to the window that shows this composer. */
  composerInput?: { composerId: string; text: string }
  threadIds: string[]
  hiddenThreadIds: string[]
  panel?: SideChatEntry | null
  panels?: SideChatEntry[]
  detachedIds?: string[]
  /** Closed side chats whose threads must be deleted. They stay in this list even when that is done. */
  disposing?: SideChatEntry[]
  closedThreadId?: string
}

export const sideChatComposerId = (id: string): string => `side-chat:${id}`
