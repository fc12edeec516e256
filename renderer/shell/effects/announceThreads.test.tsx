/*
 * Takes one thread through a series of statuses in the store and compares the text that ends up in
 * the page's polite live region. The whole list is compared, so a repeated or extra announcement
 * fails the test as well.
 */
import { expect, it, onTestFinished } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { announceThreads } from './announceThreads.ts'

it('announces a request, its end, an answer and a failure to screen readers once each', () => {
  const show = (changes: Partial<Thread>) =>
    useAppStore.setState({ threads: [{ id: 'one', title: 'Bake', attention: null, ...changes } as Thread] })
  onTestFinished(announceThreads())
  // Announces nothing, because a thread without an earlier record has no change to report.
  show({ status: 'working' })
  show({ status: 'working', attention: 'needs_reply' })
  // Only the title changes here, so no line may be added.
  show({ status: 'working', attention: 'needs_reply', title: 'Bake bread' })
  show({ status: 'working' })
  show({ status: 'idle' })
  show({ status: 'error' })
  const lines = document.querySelectorAll('[aria-live=polite] p')
  expect([...lines].map(({ textContent }) => textContent)).toEqual([
    'Bake: Waiting for your answer',
    'Bake: No longer waiting for you',
    'Bake: Finished',
    'Bake: Failed',
  ])
})
