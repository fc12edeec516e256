import { expect, it, vi } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'

it('sends a message even if the browser blocks all storage', async () => {
  const forbid = () => {
    throw new DOMException('The request was denied.', 'SecurityError')
  }
  vi.spyOn(globalThis, 'localStorage', 'get').mockImplementation(forbid)
  vi.spyOn(IDBFactory.prototype, 'open').mockImplementation(forbid)
  const { startDraftStorage } = await import('./startDraftStorage.ts')
  const { createClientSubmission, dispatchClientSubmission, retireClientSubmission } =
    await import('./send.ts')
  startDraftStorage()
  const content = { segments: [{ kind: 'text' as const, content: 'Bake' }], attachments: [] }
  const prepared = await createClientSubmission({
    kind: 'thread',
    ownerId: 't1',
    target: { id: 't1' } as Thread,
    content,
    segments: content.segments,
    intent: 'send',
    configuration: {},
  })
  const send = vi.fn(async () => ({ kind: 'accepted' as const }))
  await dispatchClientSubmission(prepared, send)
  expect(send).toHaveBeenCalledOnce()
  expect(await retireClientSubmission(prepared)).toBe(true)
})
