import { expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../../state/testWebStorage.ts'

it('has what was written for a composer after a reload, once', async () => {
  vi.stubGlobal('sessionStorage', createTestWebStorage())
  const load = async () => {
    vi.resetModules()
    return (await import('./useComposerInputInboxStore.ts')).useComposerInputInboxStore.getState()
  }
  const comment = [{ kind: 'text' as const, content: 'src/a.ts:12 Why?' }]
  ;(await load()).enqueue('t1', comment)
  expect((await load()).drain('t1')).toEqual([comment])
  expect((await load()).drain('t1')).toEqual([])
})
