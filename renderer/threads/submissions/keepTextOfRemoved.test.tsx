import { renderHook } from 'vitest-browser-react'
import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { attachToastQueue, type ToastAction } from '../../frame/toast/toast.ts'
import { forgetProjectLocally, forgetVisualThread } from '../../remote/rows/forgetRows.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import { quickDraftId } from '../../state/drafts/draftIdsOfProject.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { getThread } from '../../state/selectors/records.ts'
import { EDIT_DRAFT, NO_EDIT } from '../../thread-pane/docks/followUps/queueEdit.ts'
import { readRequestDraft, useRequestDraft } from '../../thread-pane/requests/formKit/useRequestDraft.ts'
import { showChat } from '../actions/testActions.ts'
import { createClientSubmission, settleClientSubmission } from './send.ts'
import { startDraftStorage } from './startDraftStorage.ts'
import { clientSubmissionRecoveryContent, submissionScope } from './submissionRecord.ts'
import { deleteClientSubmission, listClientSubmissions } from './submissions.ts'

const offers: ToastAction[] = []
const draftOf = (text: string): DraftContent => ({
  segments: [{ kind: 'text', content: text }],
  attachments: [],
})
const goThread = () => forgetVisualThread({ viewThreadId: 't1', hostThreadId: 't1', visualHostId: undefined })

beforeAll(startDraftStorage)
beforeEach(() => {
  offers.length = 0
  attachToastQueue({
    add: ({ content }) => String(content.actionProps && offers.push(content.actionProps)),
    close: () => undefined,
  })
})
afterEach(async () => {
  for (const { id } of await listClientSubmissions()) await deleteClientSubmission(id, true)
  useAppStore.getState().clearDraftContent('p1')
  await getComposerDraftStore()?.flushRequired()
})

/** The unsent texts that are offered where new threads of the project begin. */
async function waiting(projectId: string): Promise<string[]> {
  const records = await listClientSubmissions()
  return records
    .filter(({ scope }) => scope === submissionScope('project', projectId))
    .map((record) => JSON.stringify(clientSubmissionRecoveryContent(record).segments))
}

it.each([
  ['while it was open', false],
  ['after it was archived', true],
])('keeps unsent text of a thread that was deleted elsewhere %s', async (_, archived) => {
  showChat({ archived })
  const content = draftOf('Refused')
  const record = await createClientSubmission({
    kind: 'thread',
    ownerId: 't1',
    target: getThread('t1')!,
    content,
    segments: content.segments,
    intent: 'send',
    configuration: {},
  })
  await settleClientSubmission(record.id, 'failed')
  useAppStore.getState().saveThreadDraftContent('t1', draftOf('Half-written'))
  goThread()
  await expect.poll(() => waiting('p1')).toEqual([expect.stringMatching(/Refused.*Half-written/)])
  await expect.poll(async () => (await listClientSubmissions()).length).toBe(1)
  if (archived) return expect(offers).toHaveLength(0)
  await expect.poll(() => offers.length).toBe(1)
  offers[0]!.onPress!()
  await expect.poll(() => waiting('p1')).toEqual([])
  expect(JSON.stringify(useAppStore.getState().draftContents.p1)).toContain('Half-written')
})

it('keeps an unfinished answer and an edited queued message of a deleted thread', async () => {
  showChat()
  const { result } = await renderHook(() => ({
    answer: useRequestDraft(
      't1',
      'r1',
      () => ({ text: '' }),
      ({ text }) => text,
    ),
    edit: useRequestDraft('t1', EDIT_DRAFT, () => NO_EDIT),
  }))
  const copy = { id: 'm1', prompt: 'Bake', stagedAt: 1 }
  result.current.answer[1](() => ({ text: 'Rather rye' }))
  result.current.edit[1](() => ({ copy, segments: [{ kind: 'text', content: 'Bake slowly' }] }))
  goThread()
  await expect.poll(() => waiting('p1')).toEqual([expect.stringMatching(/Rather rye.*Bake slowly/)])
  expect(readRequestDraft('t1', EDIT_DRAFT)).toBeUndefined()
})

it('keeps unsent text of a deleted thread that has its own window, once that is closed', async () => {
  showChat()
  const name = 'quorvane-composer-draft-v2:["thread","t1"]'
  const draft = (text: string) =>
    JSON.stringify({ formatVersion: 2, draftId: 'd', revision: 1, content: draftOf(text) })
  useThreadWindowsStore.getState().setOwnWindowThreadIds(['t1'])
  localStorage.setItem(name, draft('Half'))
  goThread()
  localStorage.setItem(name, draft('Half a thought'))
  expect(await waiting('p1')).toEqual([])
  useThreadWindowsStore.getState().setOwnWindowThreadIds([])
  await expect.poll(() => waiting('p1')).toEqual([expect.stringContaining('Half a thought')])
  await expect.poll(() => localStorage.getItem(name)).toBeNull()
})

it('offers unsent text of a removed project and its threads in another project', async () => {
  showChat()
  useAppStore.setState({ projects: [testProject('p1'), testProject('p2')] })
  useAppStore.getState().saveDraftContent('p1', draftOf('New'))
  useAppStore.getState().saveDraftContent(quickDraftId('p1'), draftOf('Quick'))
  useAppStore.getState().saveThreadDraftContent('t1', draftOf('Old'))
  forgetProjectLocally('p1', { removedElsewhere: testProject('p1') })
  await expect.poll(() => waiting('p2')).toEqual([expect.stringMatching(/New.*Quick.*Old/)])
  expect(useAppStore.getState().draftContents).toEqual({})
  await expect.poll(() => Object.keys(localStorage).filter((name) => name.includes('p1'))).toEqual([])
})
