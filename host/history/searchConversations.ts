import type { ConversationSearchPage } from '../../renderer/contracts/records/threads/conversationSearch.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import {
  indexMessages,
  matchAllWords,
  type MessageRow,
  textOfMessage,
  namesEndingInSigns,
} from './messageIndex.ts'

const PAGE = 30
const AROUND = 60
/** Nobody looks for more. */
const MAX_QUERY_LENGTH = 200
/** After a long pause there is much to take in. Clients ask again while that goes on. */
const INDEXING_PATIENCE_MS = 300

/** Finds what users and agents said, newest first. */
export async function searchConversations(
  { store, catalog }: HostContext,
  { query, cursor }: { query: string; cursor: string | null },
): Promise<ConversationSearchPage> {
  const wanted = query.trim().slice(0, MAX_QUERY_LENGTH)
  if (wanted === '') throw new HostError(400, 'invalid_request', 'There is nothing to search for.')
  const before = cursor === null ? Number.MAX_SAFE_INTEGER : Number(cursor)
  if (!Number.isSafeInteger(before))
    throw new HostError(400, 'invalid_cursor', 'Search again from the start.')

  const indexing = !(await indexMessages(store, INDEXING_PATIENCE_MS))
  const match = matchAllWords(wanted)
  const names = namesEndingInSigns(wanted)
  const rows = match
    ? store
        .prepare(
          `SELECT items.key, id, thread_id AS threadId, type, payload, streams
           FROM message_words JOIN items ON items.key = message_words.rowid
           WHERE message_words MATCH ? AND message_words.rowid < ?
             ${'AND instr(lower(payload || streams), lower(?)) '.repeat(names.length)}
           ORDER BY message_words.rowid DESC LIMIT ${PAGE + 1}`,
        )
        .all<FoundRow>(match, before, ...names)
    : []
  const entries = rows.slice(0, PAGE).flatMap((row) => {
    const thread = catalog.thread(row.threadId)
    const project = thread && catalog.project(thread.projectId)
    if (!thread || !project) return []
    return [
      {
        threadId: thread.id,
        itemId: row.id,
        projectId: project.id,
        projectName: project.name,
        title: thread.title,
        excerpt: excerptOf(textOfMessage(row), wanted),
        archived: thread.archived,
      },
    ]
  })
  const nextCursor = rows.length > PAGE ? String(rows[PAGE - 1]!.key) : null
  return { entries, nextCursor, indexing }
}

type FoundRow = MessageRow & { id: string; threadId: string }

/** The words around the whole query, or else around the first of its words that stands there as it was typed. */
function excerptOf(text: string, wanted: string): string {
  const lower = text.toLowerCase()
  const words = [wanted, ...wanted.split(/\s+/)].map((word) => word.toLowerCase())
  const word = words.find((each) => lower.includes(each)) ?? ''
  const place = lower.indexOf(word)
  const start = Math.max(0, place - AROUND)
  const end = place + word.length + AROUND
  return `${start > 0 ? '…' : ''}${text.slice(start, end).replace(/\s+/g, ' ')}${end < text.length ? '…' : ''}`
}
