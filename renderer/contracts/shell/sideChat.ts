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
   * Text that the user had typed but not sent when another question was opened in this side chat. It is moved
   * to the message field of the side chat's thread as soon as that exists.
   */
  unsent?: SideChatDraft
}

export type SideChatRequest = SideChatEntry & { appendText?: string }

export type SideChatBinding = SideChatDraft & { id?: string; threadId?: string; thread?: Thread }

/** The state of all side chats, which the shell sends to every window. */
export type WindowPanelStateMessage = {
  /**
   * Text to insert into the message field (composer) with this id. Only sent to the window that shows this
   * field.
   */
  composerInput?: { composerId: string; text: string }
  threadIds: string[]
  hiddenThreadIds: string[]
  panel?: SideChatEntry | null
  panels?: SideChatEntry[]
  detachedIds?: string[]
  /**
   * Closed side chats whose threads the main window must delete. They stay listed, because the main window
   * doesn't report when it has deleted a thread.
   */
  disposing?: SideChatEntry[]
  closedThreadId?: string
}

export const sideChatComposerId = (id: string): string => `side-chat:${id}`
