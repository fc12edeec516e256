/*
 * Checks that closing the editor or a tab waits for a running save instead of asking about its
 * changes.
 */
import { expect, it, vi } from 'vitest'
import type { FileEditorBuffer } from '../../state/files/fileEditorBuffer.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { closeEditorTab, requestEditorClose } from './unsavedChanges.ts'

it('closes a file without asking while it is being saved', async () => {
  const path = 'README.md'
  const show = (buffer: Partial<FileEditorBuffer>) =>
    useFileEditorStore.setState({
      tabs: [path],
      buffers: { [path]: { path, ...buffer } as FileEditorBuffer },
    })
  show({ isDirty: true, saveId: '1' })
  const close = vi.fn()
  const closing = [requestEditorClose(close), closeEditorTab(path)]
  expect(close).not.toHaveBeenCalled()
  // Replaces the buffer with one without `saveId`, which ends the wait. It is no longer dirty
  // either, so both calls go on without a question.
  show({ isDirty: false })
  await Promise.all(closing)
  expect(close).toHaveBeenCalledOnce()
  expect(useFileEditorStore.getState().buffers).toEqual({})
})
