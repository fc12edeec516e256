import type { MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import type { LaunchInput } from './launchInput.ts'
import type { LiveThreadParts } from './liveThread.ts'
import { followParentNews, type ParentNews } from './parentNews.ts'
import { transcriptOf } from './transcript.ts'

/** What an agent is told besides the messages of its user. */
export type AgentContext = {
  /** Context, such as the user's memories, that the resumed session hasn't received yet. */
  withheld: readonly string[] | undefined
  keepWithheld(texts: readonly string[]): void
  /** Returns the conversation up to the message that begins a turn, for an agent with a new session. */
  transcript(): string
  /** Returns the transcript of another thread. */
  readThread(threadId: string): string
  /** The user's memories for new sessions, the most important first. */
  memories(): readonly MemoryEntry[]
  /** Returns the context that the thread's MCP apps have provided for the agent, and clears it. */
  takeAppContext(): string | undefined
  parentNews: ParentNews
}

export function createAgentContext(
  {
    host,
    histories,
    messages,
    memories,
  }: Pick<LiveThreadParts, 'host' | 'histories' | 'messages' | 'memories'>,
  { id, projectId }: Thread,
  { providerSwitch }: LaunchInput,
): AgentContext {
  /** The message with which the user switched to this agent. It contains the conversation up to then. */
  const handoffItemId =
    providerSwitch?.contextStrategy === 'context-file' ? messages.waitingItemId(id) : undefined
  // If the agent never read that message, or the user has sent others since then, it needs the transcript.
  const bringsContext = () =>
    handoffItemId !== undefined && histories.items.latestOf(id, 'user_message')?.item.id === handoffItemId
  return {
    withheld: histories.states.read(id).withheld,
    keepWithheld: (texts) =>
      writeIfRoom(() => histories.states.write(id, { withheld: texts.length > 0 ? [...texts] : undefined })),
    transcript: () => (bringsContext() ? '' : transcriptOf(histories, id, messages.waitingItemId(id))),
    readThread: (threadId) => (threadId === id ? '' : transcriptOf(histories, threadId)),
    memories: () => (host.settings.read().memory.enabled ? memories.entries(projectId) : []),
    takeAppContext: () => host.mcp.apps.takeContext(id),
    parentNews: followParentNews(histories.states, id),
  }
}
