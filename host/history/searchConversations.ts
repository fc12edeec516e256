import type { ConversationSearchPage } from '../../renderer/contracts/records/threads/conversationSearch.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { messageText } from './messageText.ts'

const PAGE = 30
const AROUND = 60

/** Finds what users and agents said, newest first. A plain look at every message: there is no index to keep. */
export function searchConversations(
  { store, catalog }: HostContext,
  query: string,
  cursor: string | null,
): ConversationSearchPage {
  const wanted = query.trim()
  if (wanted === '') throw new HostError(400, 'invalid_request', 'There is nothing to search for.')
  const before = cursor === null ? Number.MAX_SAFE_INTEGER : Number(cursor)
  if (!Number.isSafeInteger(before))
    throw new HostError(400, 'invalid_cursor', 'Search again from the start.')

  // The database finds candidates; JSON may hold the same words in other places.
  const pattern = `%${JSON.stringify(wanted)
    .slice(1, -1)
    .replace(/[\\%_]/g, '\\$&')}%`
  const rows = store
    .prepare(
      `SELECT key, id, thread_id AS threadId, type, payload, streams FROM items
       WHERE type IN ('user_message', 'assistant_message') AND key < ?
         AND (payload LIKE ? ESCAPE '\\' OR streams LIKE ? ESCAPE '\\')
       ORDER BY key DESC LIMIT ${PAGE + 1}`,
    )
    .all<{ key: number; id: string; threadId: string; type: string; payload: string; streams: string }>(
      before,
      pattern,
      pattern,
    )
  const entries = rows.slice(0, PAGE).flatMap((row) => {
    const thread = catalog.thread(row.threadId)
    const project = thread && catalog.project(thread.projectId)
    const excerpt = excerptOf(textOf(row), wanted)
    if (!thread || !project || excerpt === undefined) return []
    return [
      {
        threadId: thread.id,
        itemId: row.id,
        projectId: project.id,
        projectName: project.name,
        title: thread.title,
        excerpt,
        archived: thread.archived,
      },
    ]
  })
  const nextCursor = rows.length > PAGE ? String(rows[PAGE - 1]!.key) : null
  return { entries, nextCursor, indexing: false }
}

function textOf({ type, payload, streams }: { type: string; payload: string; streams: string }): string {
  if (type === 'assistant_message') {
    return (JSON.parse(streams) as { assistant_text?: string }).assistant_text ?? ''
  }
  return messageText((JSON.parse(payload) as { content?: MessageContentPart[] }).content)
}

function excerptOf(text: string, wanted: string): string | undefined {
  const place = text.toLowerCase().indexOf(wanted.toLowerCase())
  if (place < 0) return undefined
  const start = Math.max(0, place - AROUND)
  const end = place + wanted.length + AROUND
  return `${start > 0 ? '…' : ''}${text.slice(start, end).replace(/\s+/g, ' ')}${end < text.length ? '…' : ''}`
}
