/*
 * Checks when a typed answer is offered back after its request closes, and which drafts count as
 * answers to an agent. The tests set the app store directly, run on fake timers, and attach a
 * toast queue that records each offer and keeps its close handler instead of showing anything.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { afterEach, expect, it, vi } from 'vitest'
import { attachToastQueue } from '../../frame/toast/toast.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import { useAppStore } from '../../state/app/store.ts'
import { showChat, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { listRequestDrafts, useRequestDraft } from './formKit/useRequestDraft.ts'
import { settleOnceClosed } from './unsentAnswers.ts'

afterEach(() => {
  vi.useRealTimers()
  stopFakeHosts()
})

it('offers a typed answer once somebody else has answered while its dock was away, and not before', async () => {
  vi.useFakeTimers()
  const offers: unknown[] = []
  let decline = () => {}
  attachToastQueue({
    add: ({ content, onClose }) => {
      decline = onClose!
      // `push` returns the new length, so the first toast gets the id "1".
      return String(offers.push(content.description))
    },
    close: () => undefined,
  })
  const setRequests = (open: RuntimeRequest[] | undefined) =>
    useAppStore.setState({ runtimeRequestsByThread: open ? { t1: open } : {} })
  const request = { requestId: 'r1', threadId: 't1', requestType: 'permission', payload: {}, receivedAt: '' }
  showChat({ title: 'Bread', status: 'needs_reply' })
  setRequests([request])
  type('t1', 'r1', 'Spelt, from the mill')

  // The request is still open here, so this subscribes to the store and settles nothing yet.
  settleOnceClosed('t1', 'r1', false)
  // It leaves memory, and is read again.
  for (const open of [undefined, [request]]) {
    setRequests(open)
    await vi.advanceTimersByTimeAsync(5000)
  }
  expect(offers).toEqual([])
  showChat({ title: 'Bread', status: 'working' })
  setRequests([])
  // Passes both the offer delay of 1000 ms and the cleanup at 60,000 ms, so the draft found below
  // has survived the cleanup because it was on offer.
  await vi.advanceTimersByTimeAsync(100_000)
  expect(offers).toEqual(['Bread'])
  // A reload meanwhile would lose it.
  expect(listRequestDrafts('t1')).toEqual(['r1'])
  decline()
  expect(listRequestDrafts('t1')).toEqual([])
})

it('takes only what was written for an agent that waits: the edit of a queued message was lost after a minute', () => {
  type('t1', 'queue', 'Rye', false)
  type('t1', 'r2', 'Spelt')
  expect(listRequestDrafts('t1')).toEqual(['r2'])
})

function type(threadId: string, requestId: string, text: string, isForAgent = true): void {
  function Form() {
    const [, change] = useRequestDraft(
      threadId,
      requestId,
      () => ({ text: '' }),
      isForAgent ? (given) => given.text : undefined,
    )
    // Called during render because static rendering runs no effects. The draft is written by the
    // time `type` returns.
    change(() => ({ text }))
    return null
  }
  renderToStaticMarkup(createElement(Form))
}
