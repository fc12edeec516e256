/*
 * Checks that two readers of a conversation, one for a side chat and one for a handoff to another
 * agent, keep both its first prompt and its latest steps when the middle is too long to include. A
 * fake client serves the history, and each reader runs against it through the mocked host adapter.
 */
import { expect, it, vi } from 'vitest'
import type { HostRuntimeItem } from '../contracts/records/threads/runtimeEvent.ts'
import { testProject, testThread } from '../state/app/testStore.ts'
import type { HostConnectionAdapter } from '../threads/hostConnectionAdapter.ts'
import { ports } from '../threads/ports.ts'
import { readHandoffContext } from './pane/providerSwitch/readHandoffContext.ts'
import { captureParentConversationContext } from './side-chat/parentSnapshot.ts'

const thread = testThread('long')
const said = (id: string, type: string, text: string): HostRuntimeItem => ({
  id,
  type,
  state: 'completed',
  payload: { content: [{ kind: 'text', text }] },
  streams: {},
})

/** Answers like a host with a conversation so long that a client never loads its beginning. */
const client = {
  async boundedThreadHistoryItems({ beforePosition = 1_000_000 }) {
    // The first page holds ids 999900 to 999999, and its cursor 999900 leads to 999800 to 999899.
    // A page is about 91,000 characters long, so paging back to the start isn't practical.
    const ids = Array.from({ length: 100 }, (_, index) => `${beforePosition - 100 + index}`)
    const items = ids.map((id) => said(id, 'assistant_message', `Step ${id} ${'x'.repeat(900)}`))
    return { negotiation: 'bounded', page: { items, nextCursor: beforePosition - 100 } }
  },
  // The first prompt has no text. The expected beginning is "Bake", so a reader has to pass over
  // the empty one.
  threadPromptIndex: async () => ({
    prompts: [
      { itemId: 'empty', text: '' },
      { itemId: 'first', text: 'Bake' },
    ],
  }),
  threadHistoryItem: async (_threadId: string, id: string) => said(id, 'user_message', 'Bake'),
}

it.each([
  ['a side chat', async () => (await captureParentConversationContext(thread))?.conversationSnapshot?.text],
  [
    'the next agent',
    async () => {
      const { location: projectLocation } = testProject('p1')
      return (await readHandoffContext({ thread, projectLocation, label: 'Codex' }, '200k'))?.summary
    },
  ],
])('gives %s the beginning and the latest part of a very long conversation', async (_name, read) => {
  vi.spyOn(ports, 'owningHostAdapter').mockReturnValue({
    hostId: 'long',
    isCurrent: () => true,
    withClient: (work: (asked: typeof client) => unknown) => work(client),
  } as unknown as HostConnectionAdapter)
  const text = await read()
  // Accepts either wording of the marker for omitted turns. The prompt must come directly before
  // it and a step directly after it.
  expect(text).toMatch(/User:\nBake\n\n\[(earlier )?turns omitted\]\n\nAssistant:\nStep \d+/)
  // The newest item must survive the shortening. A cut that kept the oldest loaded steps instead
  // would fail here.
  expect(text).toContain('Step 999999 ')
})
