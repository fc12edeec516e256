/*
 * Checks which reports replace, keep or clear the stored notice of a thread, and when subscribers
 * hear of it. The store is shared by the whole module, so the tests use one thread and forget it
 * after each run.
 */
import { afterEach, expect, it, vi } from 'vitest'
import {
  forgetThreadRuntimeNotice,
  readThreadRuntimeNotice,
  recordThreadRuntimeGap,
  recordThreadRuntimeNotice,
  subscribeThreadRuntimeNotices,
} from './runtimeNotices.ts'

const suspect = { source: 'suspect', reason: 'unclean-epoch', refusedEvents: 0, refusedBytes: 0 }
const gap = { token: 'g1', refusedEvents: 3, refusedBytes: 90 }

afterEach(() => forgetThreadRuntimeNotice('t1'))

it('keeps a notice of lost events when the host stops sending it, but not one of a suspected loss', () => {
  recordThreadRuntimeNotice('t1', 'mac', suspect)
  recordThreadRuntimeNotice('t1', 'mac', undefined)
  expect(readThreadRuntimeNotice('t1')).toMatchObject({ notice: null })

  // Three refused events make this a real loss, so a later `undefined` leaves it in place. Only an
  // explicit null clears it, together with the gap.
  const lost = { ...suspect, refusedEvents: 3 }
  recordThreadRuntimeNotice('t1', 'mac', lost)
  recordThreadRuntimeGap('t1', 'mac', gap)
  recordThreadRuntimeNotice('t1', 'mac', undefined)
  expect(readThreadRuntimeNotice('t1')).toMatchObject({ notice: lost, gap })
  recordThreadRuntimeNotice('t1', 'mac', null)
  expect(readThreadRuntimeNotice('t1')).toMatchObject({ notice: null, gap: null })
})

it('notifies subscribers only if the notice has changed', () => {
  recordThreadRuntimeNotice('t1', 'mac', suspect)
  const listener = vi.fn()
  const unsubscribe = subscribeThreadRuntimeNotices(listener)
  recordThreadRuntimeNotice('t1', 'mac', suspect)
  expect(listener).not.toHaveBeenCalled()
  // A report from another authority doesn't see the old entry, so even `undefined` replaces it
  // with an empty one.
  recordThreadRuntimeNotice('t1', 'pc', undefined)
  expect(listener).toHaveBeenCalledTimes(1)
  expect(readThreadRuntimeNotice('t1')).toMatchObject({ notice: null, authority: 'pc' })
  unsubscribe()
})
