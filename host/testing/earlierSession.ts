/*
 * Builds fixed sample data in which only the id, title and folder vary. The question comes in two
 * chunks, which a reader must join to get "Why is the oven cold?".
 */
import type { EarlierSession } from '../agents/practice/earlierSessions.ts'

/** Returns an earlier session of the practice agent, with a question, a command and an answer. */
export function earlierSession(sessionId: string, title: string, cwd: string): EarlierSession {
  // `as const` keeps the type of `'text'` literal instead of widening it to `string`.
  const said = (text: string) => ({ content: { type: 'text', text } }) as const
  return {
    sessionId,
    title,
    cwd,
    updatedAt: '2025-03-01T10:00:00.000Z',
    updates: [
      { sessionUpdate: 'user_message_chunk', ...said('Why is the ') },
      { sessionUpdate: 'user_message_chunk', ...said('oven cold?') },
      {
        sessionUpdate: 'tool_call',
        toolCallId: '1',
        kind: 'execute',
        title: 'cat oven.log',
        rawInput: { command: 'cat oven.log' },
        status: 'completed',
      },
      { sessionUpdate: 'agent_message_chunk', ...said('Nobody lit it.') },
    ],
  }
}
