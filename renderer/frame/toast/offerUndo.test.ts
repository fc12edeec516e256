/*
 * Plays two undo toasts through a fake queue, one that is used and one that is left alone, by
 * calling the callbacks that `offerUndo` handed over.
 */
import { expect, it, vi } from 'vitest'
import { offerUndo } from './offerUndo.ts'
import { attachToastQueue } from './toast.ts'

it('completes an action only once its undo toast has closed without being used', async () => {
  const add = vi.fn<Parameters<typeof attachToastQueue>[0]['add']>(() => 'key')
  attachToastQueue({ add, close: () => undefined })
  const [undo, onDeclined] = [vi.fn(), vi.fn()]
  for (let offer = 0; offer < 2; offer++) offerUndo('Discarded', undo, { onDeclined })
  const [taken, left] = add.mock.calls.map(([request]) => request)
  // The press comes before the close, as in `ToastView`, so `onClose` already finds the undo
  // taken.
  taken!.content.actionProps!.onPress!()
  taken!.onClose!()
  expect([undo.mock.calls.length, onDeclined.mock.calls.length]).toEqual([1, 0])
  left!.onClose!()
  expect([undo.mock.calls.length, onDeclined.mock.calls.length]).toEqual([1, 1])
})
