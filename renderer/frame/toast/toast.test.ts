/*
 * Checks the keys and the replacement rule of `toast` against fake queues.
 */
import { expect, it, vi } from 'vitest'
import { attachToastQueue, toast, type ToastQueue } from './toast.ts'

// Has to come first, because the queue stays attached in the module and later toasts would no
// longer wait.
it('keeps toasts until the window can show them, except those that were closed meanwhile', () => {
  const cancelled = toast.info('Connecting', { timeout: 0 })
  const failed = toast.danger('Push failed')
  toast.success('Saved')
  toast.close(cancelled)

  const queue = { add: vi.fn<ToastQueue['add']>(), close: vi.fn() }
  // These are the queue's own keys. The caller holds a different one, so closing `failed` must be
  // translated to `7`.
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

it('shows a repeated toast only once', () => {
  const shown = new Map<string, unknown>()
  attachToastQueue({
    add({ content }) {
      // The size is a free key only because the old toast is closed before its repeat is added:
      // the second `Push failed` gets `0` again.
      const key = String(shown.size)
      shown.set(key, content.title)
      return key
    },
    close: (key) => shown.delete(key),
  })
  toast.danger('Push failed')
  toast.danger('Push failed')
  expect([...shown.values()]).toEqual(['Push failed'])
  toast.danger('Pull failed')
  expect([...shown.values()]).toEqual(['Push failed', 'Pull failed'])
  for (let press = 0; press < 3; press++) toast.info('Choose a model first.')
  expect([...shown.values()]).toEqual(['Push failed', 'Pull failed', 'Choose a model first.'])
})
