import { expect, it, vi } from 'vitest'
import { attachToastQueue, toast, type ToastQueue } from './toast.ts'

it('keeps toasts until the window can show them, and drops those closed before', () => {
  const cancelled = toast.info('Connecting', { timeout: 0 })
  const failed = toast.danger('Push failed')
  toast.success('Saved')
  toast.close(cancelled)

  const queue = { add: vi.fn<ToastQueue['add']>(), close: vi.fn() }
  queue.add.mockReturnValueOnce('7').mockReturnValueOnce('8')
  attachToastQueue(queue)
  const shown = queue.add.mock.calls.map(([{ content, timeout }]) => [
    content.title,
    content.variant,
    timeout,
  ])
  expect(shown).toEqual([
    ['Push failed', 'danger', 0],
    ['Saved', 'success', 4000],
  ])

  toast.close(failed)
  expect(queue.close).toHaveBeenCalledWith('7')
})
