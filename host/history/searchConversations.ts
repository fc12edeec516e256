import { setImmediate } from 'node:timers/promises'
import type { ConversationSearchPage } from '../../renderer/contracts/records/threads/conversationSearch.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { messageText } from './messageText.ts'

const PAGE = 30
const AROUND = 60
/** Nobody looks for more, and each place in a text may have to be compared with all of it. */
const MAX_QUERY_LENGTH = 200
/** How many items are looked at before others have their turn. */
const SLICE = 500

/** Finds what users and agents said, newest first. A plain look at every message: there is no index to keep. */
export async function searchConversations(
  { store, catalog }: HostContext,
  { query, cursor, signal }: { query: string; cursor: string | null; signal: AbortSignal },
): Promise<ConversationSearchPage> {
  const wanted = query.trim().slice(0, MAX_QUERY_LENGTH)
  if (wanted === '') throw new HostError(400, 'invalid_request', 'There is nothing to search for.')
  const before = cursor === null ? Number.MAX_SAFE_INTEGER : Number(cursor)
  if (!Number.isSafeInteger(before))
    throw new HostError(400, 'invalid_cursor', 'Search again from the start.')

  // The database finds candidates; JSON may hold the same words in other places. `LIKE` takes minutes over a long text
  // that repeats itself.
  const candidate = JSON.stringify(wanted).slice(1, -1)
  const newest = store.prepare('SELECT max(key) AS key FROM items').get<{ key: number | null }>()?.key ?? 0
  const findInSlice = store.prepare(
    `SELECT key, id, thread_id AS threadId, type, payload, streams FROM items
     WHERE key < ?1 AND key >= ?2 AND type IN ('user_message', 'assistant_message')
       AND (instr(lower(payload), lower(?3)) OR instr(lower(streams), lower(?3)))
     ORDER BY key DESC LIMIT ?4`,
  )
  const rows: FoundRow[] = []
  for (let end = Math.min(before, newest + 1); end > 0 && rows.length <= PAGE; end -= SLICE) {
    rows.push(...findInSlice.all<FoundRow>(end, end - SLICE, candidate, PAGE + 1 - rows.length))
    await setImmediate()
    if (signal.aborted) break
  }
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

type FoundRow = { key: number; id: string; threadId: string; type: string; payload: string; streams: string }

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
