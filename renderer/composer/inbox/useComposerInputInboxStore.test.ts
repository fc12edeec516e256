/*
 * Checks that waiting prompt content outlives a reload and is handed out once, and that both
 * inboxes file content sent to a draft's pane under the key of its composer.
 */
import { expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../../state/testWebStorage.ts'
import { useBrowserAttachInboxStore } from './useBrowserAttachInboxStore.ts'
import { useComposerInputInboxStore } from './useComposerInputInboxStore.ts'

it('keeps content for a composer over a reload, and delivers it once', async () => {
  vi.stubGlobal('sessionStorage', createTestWebStorage())
  const load = async () => {
    // Each import now builds a new store, which can get earlier content only from the stubbed
    // sessionStorage, as after a reload.
    vi.resetModules()
    return (await import('./useComposerInputInboxStore.ts')).useComposerInputInboxStore.getState()
  }
  const comment = [{ kind: 'text' as const, content: 'src/a.ts:12 Why?' }]
  ;(await load()).enqueue('t1', comment)
  expect((await load()).drain('t1')).toEqual([comment])
  // Loads once more to show that draining also emptied the stored copy, not just the one in
  // memory.
  expect((await load()).drain('t1')).toEqual([])
})

it("a draft's composer receives content that was sent to the draft's pane", () => {
  const inbox = useComposerInputInboxStore.getState()
  inbox.enqueue('draft:p1#7f', [{ kind: 'text', content: 'Why?' }])
  expect(inbox.drain('draft:p1')).toHaveLength(1)

  const picks = useBrowserAttachInboxStore.getState()
  const element = { attachmentPath: '/a.png', attachmentName: 'a.png', mimeType: 'image/png' }
  picks.enqueue({ threadId: 'draft:p1#7f', ...element, selector: 'h1', sourceUrl: 'http://localhost/' })
  expect(picks.drain('draft:p1')).toHaveLength(1)
})
