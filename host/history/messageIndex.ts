import { setImmediate } from 'node:timers/promises'
import { proposedPlan } from '../../renderer/contracts/helpers/proposedPlan.ts'
import { shownAnswersText } from '../../renderer/contracts/helpers/shownAnswersText.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { Store } from '../store/openStore.ts'
import { messageText } from './messageText.ts'

/**
 * How much text is indexed at once. This takes only a few milliseconds, so that it doesn't delay streaming or
 * typing.
 */
const SLICE_LENGTH = 100_000
const SLICE_ROWS = 200

/**
 * Languages in these writing systems don't put spaces between words, so each character is indexed as a word.
 * The long vowel mark is listed by itself, because it belongs to two writing systems.
 */
const SIGNS_WITHOUT_BLANKS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/gu

const running = new WeakMap<Store, Promise<void>>()

/**
 * Indexes new messages, newest first. This starts only when the user searches, and skips messages that an
 * agent is still writing. Returns whether it was done within `patienceMs`. If not, it continues in the
 * background.
 */
export async function indexMessages(store: Store, patienceMs: number): Promise<boolean> {
  let run = running.get(store)
  if (!run) {
    run = indexAll(store).finally(() => running.delete(store))
    running.set(store, run)
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const patience = new Promise<boolean>((resolve) => (timer = setTimeout(resolve, patienceMs, false)))
  try {
    return await Promise.race([run.then(() => true), patience])
  } finally {
    clearTimeout(timer)
  }
}

async function indexAll(store: Store): Promise<void> {
  // `INDEXED BY` keeps the database from reading all messages each time it looks for the next ones to index.
  const waiting = store.prepare(
    `SELECT key, type, payload, streams FROM items INDEXED BY items_to_index
     WHERE NOT is_indexed AND state = 'completed'
       AND (type IN ('user_message', 'assistant_message', 'question_answer')
            OR (type = 'tool_call' AND instr(payload, '"name":"ExitPlanMode"')))
     ORDER BY key DESC LIMIT ${SLICE_ROWS}`,
  )
  const drop = store.prepare('DELETE FROM message_words WHERE rowid = ?')
  const add = store.prepare('INSERT INTO message_words (rowid, text) VALUES (?, ?)')
  const mark = store.prepare('UPDATE items SET is_indexed = 1 WHERE key = ?')
  for (let rows = waiting.all<MessageRow>(); rows.length > 0; rows = waiting.all<MessageRow>()) {
    while (rows.length > 0) {
      store.quickTransaction(() => {
        for (let length = 0; length < SLICE_LENGTH && rows.length > 0;) {
          const row = rows.shift()!
          const text = textOfMessage(row)
          length += text.length
          drop.run(row.key)
          add.run(row.key, separateSigns(text))
          mark.run(row.key)
        }
      })
      await setImmediate()
    }
  }
}

export type MessageRow = { key: number; type: string; payload: string; streams: string }

export function textOfMessage({ type, payload, streams }: MessageRow): string {
  if (type === 'assistant_message')
    return (JSON.parse(streams) as { assistant_text?: string }).assistant_text ?? ''
  if (type === 'question_answer') return shownAnswersText(JSON.parse(payload))
  if (type === 'tool_call') return proposedPlan(JSON.parse(payload)) ?? ''
  return messageText((JSON.parse(payload) as { content?: MessageContentPart[] }).content)
}

/**
 * Returns an index query for all words in any order. Each may be the beginning of a longer word, and
 * characters without spaces between them must be adjacent. The words are quoted, so that none is taken for an
 * operator.
 */
export function matchAllWords(query: string): string {
  // Remove repeated words, because the index would search for each of them again.
  return [...new Set(query.toLowerCase().split(/[\s"\0]+/))]
    .filter((word) => /[\p{L}\p{N}]/u.test(word))
    .map((word) => `"${separateSigns(word)}"${/[\p{L}\p{M}\p{N}]$/u.test(word) ? '*' : ''}`)
    .join(' ')
}

/**
 * Returns the names in a query that end in signs, such as "C++" and "C#". The index ignores the signs, and
 * treats both names as "c".
 */
export const namesEndingInSigns = (query: string): string[] =>
  query.split(/[\s"\\\0]+/).filter((word) => /[\p{L}\p{N}][+#]+$/u.test(word))

/**
 * Puts spaces around the characters that are indexed as words. Also replaces ß with ss, which Swiss users
 * write, and users without that key.
 */
const separateSigns = (text: string) => text.replace(/[ßẞ]/g, 'ss').replace(SIGNS_WITHOUT_BLANKS, ' $& ')
