/*
 * Runs initializeClientDraftRecovery with an in-memory draft store and stubbed submission
 * functions, then looks at which sends were discarded, which drafts remain in useAppStore and
 * whether the save-failed event fired. A plain EventTarget stands in for window, so that the event
 * reaches onSaveFailed. The app store isn't reset between the tests.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useAppStore } from '../state/app/store.ts'
import type { DraftContent } from '../state/drafts/draftContent.ts'
import { initializeClientDraftRecovery } from './draftRecovery.ts'
import { type ClientSubmission, ports } from './ports.ts'

const { stored, composerDrafts } = vi.hoisted(() => {
  const draft = (content: string): DraftContent => ({
    segments: [{ kind: 'text', content }],
    attachments: [],
  })
  const drafts = {
    project: { p1: draft('new thread') },
    thread: { t1: draft('same'), t2: draft('newer') },
  }
  const composerDrafts = {
    flushRequired: vi.fn(async () => {}),
    recoverJournals: vi.fn(async () => {}),
    // Returns the same objects as stored, which lets submissionMatchesDraftContent below compare
    // by identity.
    load: (kind: 'project' | 'thread') => drafts[kind],
    remove: vi.fn(),
  }
  return { stored: drafts, composerDrafts }
})

vi.mock('../state/drafts/getComposerDraftStore.ts', () => ({
  DRAFT_SAVE_FAILED_EVENT: 'save-failed',
  getComposerDraftStore: () => composerDrafts,
}))

const page = new EventTarget()
const onSaveFailed = vi.fn()
page.addEventListener('save-failed', onSaveFailed)

beforeEach(() => vi.stubGlobal('window', page))
afterEach(() => {
  ports.submissions = null
  vi.unstubAllGlobals()
  vi.clearAllMocks()
})

const send = (
  id: string,
  state: ClientSubmission['state'],
  [kind, owner]: [string, string],
  target = '["managed","x"]',
): ClientSubmission => ({ id, state, scope: JSON.stringify([kind, owner]), target })

it('throws away the sends whose text is safe, and keeps the others', async () => {
  // Two sends qualify. The first has failed and its text matches draft t1. "launch never began" is
  // prepared for a project, whose draft is cleared only by sending. An uncertain or accepted
  // state, a differing or absent draft, and a scope that isn't a pair each keep the stored copy.
  const sends = [
    send('text stands in the draft', 'failed', ['thread', 't1']),
    send('draft differs', 'failed', ['thread', 't2']),
    send('no draft', 'prepared', ['thread', 't3']),
    send('outcome unknown', 'uncertain', ['thread', 't1']),
    send('launch under way', 'uncertain', ['project', 'p1']),
    send('launch never began', 'prepared', ['project', 'p1']),
    send('set aside', 'failed', ['project', 'p2'], 'local-checkpoint'),
    { ...send('broken scope', 'failed', ['thread', 't1']), scope: '["thread"]' },
    send('retired later', 'accepted', ['thread', 't1']),
  ]
  const discarded: string[] = []
  ports.submissions = {
    acceptStagedClientSubmissions: async () => {},
    // The scope names t2, so retiring this send clears that draft and leaves only t1 in
    // threadDraftContents.
    listAcceptedClientSubmissions: async () => [send('done', 'accepted', ['thread', 't2'])],
    retireAcceptedClientSubmission: async (_id, onDraftRemoved) => onDraftRemoved(),
    listClientSubmissions: async () => sends,
    discardClientSubmission: async (id) => discarded.push(id),
    isPendingLaunchSubmission: ({ state }) => state === 'uncertain',
    submissionMatchesDraftContent: (_send, content) => content === stored.thread.t1,
    // Recovery doesn't wait for assets to be reclaimed, so this rejection must not raise the
    // save-failed event.
    reclaimAllClientDraftAssets: () => Promise.reject(new Error('The database is busy.')),
  }
  await initializeClientDraftRecovery()
  expect(discarded).toEqual(['text stands in the draft', 'launch never began'])
  const { draftContents, threadDraftContents } = useAppStore.getState()
  expect(draftContents).toEqual(stored.project)
  expect(Object.keys(threadDraftContents)).toEqual(['t1'])
  expect(onSaveFailed).not.toHaveBeenCalled()
})

it('lets the window start when drafts can not be settled, and says so', async () => {
  // Recovery stops before it sets new drafts. The warning waits for a draft with content, and
  // useAppStore still holds those of the test above, so the event fires at once.
  composerDrafts.recoverJournals.mockRejectedValueOnce(new Error('The disk is full.'))
  await initializeClientDraftRecovery()
  expect(onSaveFailed).toHaveBeenCalledOnce()
})
