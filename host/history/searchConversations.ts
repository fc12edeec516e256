import type { ConversationSearchPage } from '../../renderer/contracts/records/threads/conversationSearch.ts'
import { plainWords } from '../../renderer/contracts/helpers/plainWords.ts'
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
/**
 * How much text around a match is parsed, because links and bold text may begin or end outside of the
 * excerpt.
 */
const SURROUNDINGS = 500
/** No user types a longer query. */
const MAX_QUERY_LENGTH = 200
/** How long a search waits for new messages to be indexed. If there are many, clients repeat the search. */
const INDEXING_PATIENCE_MS = 300

/** Searches the messages of users and agents, newest first. */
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

/**
 * Returns the text around the match. Markdown syntax is removed, unless the match is a part of it, such as a
 * link's address.
 */
function excerptOf(text: string, wanted: string): string {
  const found = placeOf(text, wanted)
  const [from, to] = [Math.max(0, found.start - SURROUNDINGS), found.end + SURROUNDINGS]
  const written = text.slice(from, to)
  const read = plainWords(written.replace(/^\s*(?:#{1,6} |```.*$)/gm, ''))
  const sought = text.slice(found.start, found.end).toLowerCase()
  const near = read.toLowerCase().includes(sought) ? read : written
  const place = placeOf(near, wanted)
  const [start, end] = [Math.max(0, place.start - AROUND), place.end + AROUND]
  const isCut = end < near.length || to < text.length
  return `${from + start > 0 ? '…' : ''}${near.slice(start, end).replace(/\s+/g, ' ')}${isCut ? '…' : ''}`
}

/**
 * Finds the whole query, or else the first of its words that occurs in the text. Ignores punctuation and
 * accents if needed.
 */
function placeOf(text: string, wanted: string): { start: number; end: number } {
  const words = [wanted, ...wanted.split(/\s+/), ...wanted.split(/[^\p{L}\p{M}\p{N}]+/u)]
    .filter(Boolean)
    .flatMap((word) => [word, word.replace(/ss/gi, 'ß'), word.replace(/ß/gi, 'ss')])
  for (const fold of [(each: string) => each.toLowerCase(), withoutAccents]) {
    const folded = fold(text)
    const word = words.map(fold).find((each) => folded.includes(each))
    if (word === undefined) continue
    const start = folded.indexOf(word)
    return { start, end: start + word.length }
  }
  return { start: 0, end: 0 }
}

/**
 * Returns the text in lower case and without accents. Its length stays the same, so that positions remain
 * valid.
 */
const withoutAccents = (text: string) =>
  text.toLowerCase().replace(/[À-ɏͰ-ӿḀ-῿]/g, (letter) => letter.normalize('NFD').charAt(0))
