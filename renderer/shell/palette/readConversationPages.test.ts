/*
 * Checks that a second read continues each host at its own cursor, and that a failing host keeps
 * its earlier page. Fake hosts serve one entry per page.
 */
import { expect, it } from 'vitest'
import type { ConversationSearchEntry } from '../../contracts/records/threads/conversationSearch.ts'
import { readConversationPages, type SearchedHost } from './readConversationPages.ts'

/** Returns a host with one result per page. A page that is null fails. */
function host(label: string, ...items: (string | null)[]): SearchedHost {
  return {
    label,
    source: { kind: 'remote', connectionKey: label, generation: 1 },
    async search({ cursor = '0' }) {
      // The cursor is the index of the page as text. For the items `b` and `c`, the first call
      // returns `b` and the cursor `1`, and the second returns `c` and null.
      const next = Number(cursor) + 1
      const itemId = items[next - 1]
      if (!itemId) throw new Error('offline')
      return {
        entries: [{ itemId } as ConversationSearchEntry],
        nextCursor: next < items.length ? String(next) : null,
        indexing: false,
      }
    },
  }
}

it('loads more search results from each host, and keeps the earlier ones if a host fails', async () => {
  const { signal } = new AbortController()
  // One host ends after its first page, one has a second page, and one fails on its second.
  const hosts = [host('short', 'a'), host('long', 'b', 'c'), host('flaky', 'd', null)]
  const first = await readConversationPages(hosts, 'cart', [], signal)
  const more = await readConversationPages(hosts, 'cart', first.pages, signal)
  expect([first.failed, more.failed]).toEqual([false, true])
  expect(more.pages.map(({ page }) => page.entries.map(({ itemId }) => itemId).join(''))).toEqual([
    'a',
    'bc',
    'd',
  ])
})
