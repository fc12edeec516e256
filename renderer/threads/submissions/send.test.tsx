import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import { initializeClientDraftRecovery } from '../../boot/draftRecovery.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { submitDraftLaunch } from '../../drafts/view/submitDraftLaunch.ts'
import { attachToastQueue } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import { DRAFT_SAVE_FAILED_EVENT, getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { outcomeOf } from '../actions/input/deliverThreadInput.ts'
import { reportCommandFailure } from '../actions/outcomes/reportCommandFailure.ts'
import { readClientDraftAsset, stageClientDraftAsset } from './assets.ts'
import { endAttempt } from './attempts.ts'
import { draftChoices, setDraftChoices } from './draftChoices.ts'
import { outcomeUncertainError } from './errors.ts'
import { reclaimClientDraftAssetBatch, retainClientDraftAsset } from './reclaim.ts'
import {
  createClientSubmission,
  discardClientSubmission,
  dispatchClientSubmission,
  retireClientSubmission,
  settleClientSubmission,
  type SubmissionRequest,
} from './send.ts'
import { startDraftStorage } from './startDraftStorage.ts'
import { restoreLostLaunch, restoreLaunchChoices } from './restoreLostLaunch.ts'
import { movableDraft } from './movableDraft.ts'
import type { ClientSubmissionState } from './submissionRecord.ts'
import { deleteClientSubmission, listClientSubmissions, readClientSubmission } from './submissions.ts'
import { waitForClientSubmission } from './waitForClientSubmission.ts'
import { CLIENT_DRAFT_WINDOW_KEY_PREFIX, clearStaleClientDraftWindows } from './windows.ts'

const drafts = () => getComposerDraftStore()!
const draftOf = (text: string): DraftContent => ({
  segments: [{ kind: 'text', content: text }],
  attachments: [],
})
const stateOf = async (id: string) => (await readClientSubmission(id))?.state

function request(content = draftOf('Bake'), more: Partial<SubmissionRequest> = {}): SubmissionRequest {
  const ownerId = crypto.randomUUID()
  const files = content.attachments.map(({ path }) => ({ kind: 'attachment' as const, path }))
  const segments = [...files, ...content.segments]
  const target = { id: ownerId } as Thread
  return { kind: 'thread', ownerId, target, content, segments, intent: 'send', configuration: {}, ...more }
}

beforeAll(startDraftStorage)
afterEach(async () => {
  for (const { id } of await listClientSubmissions()) await deleteClientSubmission(id, true)
})

it('sends an unchanged draft again only if sending it has failed', async () => {
  const same = request()
  const first = await createClientSubmission(same)
  await expect(createClientSubmission(same)).rejects.toThrow("isn't known")
  const refused = { kind: 'refused', error: new Error('No') } as const
  expect(await dispatchClientSubmission(first, async () => refused)).toBe(refused)

  const second = await createClientSubmission(same)
  expect(await stateOf(first.id)).toBeUndefined()
  await dispatchClientSubmission(second, () => outcomeOf(Promise.reject(outcomeUncertainError())))
  await settleClientSubmission(second.id, 'failed')
  expect(await stateOf(second.id)).toBe('uncertain')
  const send = vi.fn(async () => ({ kind: 'accepted' as const }))
  await expect(dispatchClientSubmission(second, send)).rejects.toThrow("couldn't be saved")
  expect(send).not.toHaveBeenCalled()
})

it('lets the user send a message again if its window closed before sending it, but not if it closed later', async () => {
  const same = request()
  const abandoned = await createClientSubmission(same)
  endAttempt(abandoned.id)
  const second = await vi.waitFor(() => createClientSubmission(same))
  expect(await stateOf(abandoned.id)).toBeUndefined()

  await dispatchClientSubmission(second, async () => {
    endAttempt(second.id)
    return { kind: 'accepted' }
  })
  await expect(createClientSubmission(same)).rejects.toThrow("isn't known")
})

it('clears a draft that was sent, but not if the user has changed it since', async () => {
  const [untouched, edited] = [request(), request()]
  const sends = [await createClientSubmission(untouched), await createClientSubmission(edited)]
  drafts().save('thread', edited.ownerId, draftOf('Bake more'))
  for (const send of sends) await retireClientSubmission(send)
  expect(drafts().currentDraft('thread', untouched.ownerId)).toBeNull()
  expect(drafts().currentDraft('thread', edited.ownerId)).toEqual(draftOf('Bake more'))
  expect(await listClientSubmissions()).toEqual([])
})

const refusal = new Error('The oven is cold')
it.each([
  ['restores the text', { error: refusal, written: undefined }, { draft: 'Bake', offered: [] }],
  [
    'offers the text, because the user has written something else',
    { error: refusal, written: 'Rest' },
    { draft: 'Rest', offered: ['failed'] },
  ],
  [
    'offers the text, because the message may have arrived',
    { error: outcomeUncertainError(), written: undefined },
    { draft: undefined, offered: ['uncertain'] },
  ],
])('if the launch of a thread fails late, %s', async (_what, { error, written }, { draft, offered }) => {
  const sent = request(undefined, { kind: 'project', intent: 'launch' })
  const { ownerId, content } = sent
  const shown = () => useAppStore.getState().draftContents[ownerId]
  const candidates: [] = []
  const since = { movesChanges: true, tools: { browserMcp: true } } as const
  useAppStore.getState().saveDraftContent(ownerId, content)
  setDraftChoices(ownerId, { candidates })

  const submission = await createClientSubmission(sent)
  const taken = movableDraft(ownerId, content)
  const launch = dispatchClientSubmission(submission, async () => {
    taken.moveTo(submission)
    await vi.waitFor(() => expect(shown()).toBeUndefined())
    if (written) useAppStore.getState().saveDraftContent(ownerId, draftOf(written))
    setDraftChoices(ownerId, since)
    return outcomeOf(Promise.reject(error))
  })
  expect(await launch).toMatchObject({ error })
  await taken.restore(submission)
  await initializeClientDraftRecovery()
  expect(shown()).toEqual(draft && draftOf(draft))
  expect(draftChoices(ownerId)).toEqual(draft === 'Bake' ? { candidates } : since)
  expect((await listClientSubmissions()).map(({ state }) => state)).toEqual(offered)
})

it('keeps a first message that was not sent until the user sends it again', async () => {
  const sent = request(undefined, { kind: 'project', intent: 'launch' })
  const { ownerId, content } = sent
  const { saveDraftContent, createThread } = useAppStore.getState()
  saveDraftContent(ownerId, content)
  async function launch(written: DraftContent, onStart: () => Promise<'accepted'>) {
    const isSent = await submitDraftLaunch({
      project: testProject(ownerId),
      draftId: ownerId,
      request: { agentKind: 'chat', config: { model: 'quick' }, prompt: 'Bake', segments: written.segments },
      content: written,
      isOffRecord: false,
      async onStart({ threadId }) {
        createThread({ threadId, projectId: ownerId, agentKind: 'chat', config: { model: 'quick' } })
        return onStart()
      },
    })
    return [isSent, (await listClientSubmissions()).map(({ state }) => state)]
  }
  expect(await launch(content, () => Promise.reject(refusal))).toEqual([false, ['failed']])
  saveDraftContent(ownerId, draftOf('Rest'))
  await initializeClientDraftRecovery()
  expect((await listClientSubmissions()).map(({ state }) => state)).toEqual(['failed'])
  saveDraftContent(ownerId, content)
  expect((await launch(content, async () => 'accepted'))[0]).toBe(true)
  await expect.poll(listClientSubmissions).toEqual([])
})

it('records at once that a first message is being sent, and deletes the record if sending fails', async () => {
  const { ownerId, content } = request()
  useAppStore.getState().saveDraftContent(ownerId, content)
  let refuse = (_error: Error) => {}
  const onStart = vi.fn<() => Promise<'accepted'>>()
  const launched = submitDraftLaunch({
    project: testProject(ownerId),
    draftId: ownerId,
    request: { agentKind: 'chat', config: { model: 'quick' }, prompt: 'Bake', segments: content.segments },
    content,
    isOffRecord: false,
    onStart,
    captureClientContext: () => new Promise((_, reject) => (refuse = reject)),
  })
  await expect.poll(async () => (await listClientSubmissions())[0]?.state).toBe('dispatching')
  refuse(refusal)
  expect(await launched).toBe(false)
  expect(onStart).not.toHaveBeenCalled()
  expect(await listClientSubmissions()).toEqual([])
  expect(useAppStore.getState().draftContents[ownerId]).toEqual(content)
})

it('keeps a single copy of a first message if the page was closed before sending it', async () => {
  const more = { intent: 'launch', configuration: { prompt: 'Bake' }, leavesAtOnce: true } as const
  const sent = request(undefined, { kind: 'project', ...more })
  useAppStore.getState().saveDraftContent(sent.ownerId, sent.content)
  const { id } = await createClientSubmission(sent)
  await restoreLostLaunch((await readClientSubmission(id))!)
  expect(useAppStore.getState().draftContents[sent.ownerId]).toEqual(sent.content)
  expect(await listClientSubmissions()).toEqual([])
})

it.each([
  ['Bake and eat', 'moves "and eat" to the new thread', 'and eat', undefined],
  ['Bake ', 'deletes it, because only a space was added', undefined, undefined],
  ['Boil and eat', 'keeps it, because it is a new text', undefined, 'Boil and eat'],
])('after "Bake" was sent from a draft that now says %j, %s', async (written, _outcome, inThread, left) => {
  const sent = request(undefined, { kind: 'project', intent: 'launch' })
  const { ownerId, content } = sent
  const { saveDraftContent, createThread } = useAppStore.getState()
  saveDraftContent(ownerId, content)
  const submission = await createClientSubmission(sent)
  const taken = movableDraft(ownerId, content)
  saveDraftContent(ownerId, draftOf(written))
  const config = { model: 'quick' }
  const { id } = createThread({ threadId: submission.id, projectId: ownerId, agentKind: 'chat', config })
  taken.moveTo(submission)
  await retireClientSubmission(submission)
  const { draftContents, threadDraftContents } = useAppStore.getState()
  expect(threadDraftContents[id]).toEqual(inThread && draftOf(inThread))
  expect(draftContents[ownerId]).toEqual(left && draftOf(left))
  expect(drafts().currentDraft('project', ownerId)).toEqual(left ? draftOf(left) : null)
})

it('restores an unsent message with its worktree, unless the user has chosen another one since', async () => {
  const configuration = { existingWorktreePath: '/wt/login', worktreeBranch: 'login' }
  const sent = request(undefined, { kind: 'project', intent: 'launch', configuration })
  const record = (await readClientSubmission((await createClientSubmission(sent)).id))!
  restoreLaunchChoices(record)
  const worktree = { isWorktree: true, worktreePath: '/wt/login', branch: 'login' }
  expect(draftChoices(sent.ownerId)).toEqual({ worktree })
  setDraftChoices(sent.ownerId, { worktree: { isWorktree: false } })
  restoreLaunchChoices(record)
  expect(draftChoices(sent.ownerId)).toEqual({ worktree: { isWorktree: false } })
})

it.each([
  ['accepted', undefined],
  ['failed', "couldn't be sent"],
  ['uncertain', "isn't known"],
] as const)('reports the outcome "%s" of a message to a waiting caller', async (state, message) => {
  const { id } = await createClientSubmission(request())
  const outcome = waitForClientSubmission(id).catch((error: Error) => error.message)
  await settleClientSubmission(id, state)
  expect(await outcome).toEqual(message && expect.stringContaining(message))
})

it('warns only once if another view has sent the message and lost the connection', async () => {
  const { id } = await createClientSubmission(request())
  const toasts: unknown[] = []
  attachToastQueue({ add: ({ content }) => String(toasts.push(content.title)), close: () => undefined })
  toasts.length = 0 // Earlier tests have shown some, which were waiting for a queue.
  const outcome = waitForClientSubmission(id).catch(reportCommandFailure)
  await settleClientSubmission(id, 'uncertain')
  await outcome
  expect(toasts).toEqual([])
})

it('keeps a file as long as a message, a composer or another window may need it', async () => {
  const { path, saved } = stageClientDraftAsset(new Blob(['rye']), 'a loaf.txt')
  await saved
  const reclaim = () => reclaimClientDraftAssetBatch([path], () => new Set())
  const attachments = [{ id: 'a', path, name: 'a loaf.txt', isImage: false }]
  const { id } = await createClientSubmission(request({ segments: [], attachments }))
  expect(await reclaim()).toEqual([])

  const release = retainClientDraftAsset(path)
  await discardClientSubmission(id)
  expect(await reclaim()).toEqual([])
  release()

  const crashed = { formatVersion: 1, lockName: 'quorvane.client-draft.window.other' }
  localStorage.setItem(`${CLIENT_DRAFT_WINDOW_KEY_PREFIX}other`, JSON.stringify(crashed))
  expect(await reclaim()).toEqual([])
  expect(await (await readClientDraftAsset(path)).blob.text()).toBe('rye')

  await clearStaleClientDraftWindows()
  expect(await reclaim()).toEqual([path])
  await expect(readClientDraftAsset(path)).rejects.toThrow('transaction failed')
})

it('at start-up, deletes records of messages whose text is safe, and keeps the others', async () => {
  async function leftBehind(state: ClientSubmissionState, more?: Partial<SubmissionRequest>, typed?: string) {
    const sent = request(undefined, more)
    const { id } = await createClientSubmission(sent)
    await settleClientSubmission(id, state)
    if (typed) drafts().save(sent.kind, sent.ownerId, draftOf(typed))
    return { id, ownerId: sent.ownerId }
  }
  const launch = { kind: 'project', intent: 'launch' } as const
  const kept = [
    await leftBehind('failed', {}, 'Something else'),
    await leftBehind('uncertain'),
    await leftBehind('dispatching', launch),
    // Another window is still uploading files for this message.
    await createClientSubmission(request(undefined, launch)),
  ]
  const failed = await leftBehind('failed')
  const accepted = await leftBehind('accepted')
  endAttempt((await createClientSubmission(request(undefined, launch))).id)

  await initializeClientDraftRecovery()
  const ids = (records: { id: string }[]) => new Set(records.map(({ id }) => id))
  expect(ids(await listClientSubmissions())).toEqual(ids(kept))
  const { threadDraftContents } = useAppStore.getState()
  expect(threadDraftContents[failed.ownerId]).toEqual(draftOf('Bake'))
  expect(threadDraftContents[accepted.ownerId]).toBeUndefined()
})

it("starts the window and reports an error if drafts can't be recovered", async () => {
  const onSaveFailed = vi.fn()
  window.addEventListener(DRAFT_SAVE_FAILED_EVENT, onSaveFailed, { once: true })
  vi.spyOn(drafts(), 'recoverJournals').mockRejectedValueOnce(new Error('The disk is full.'))
  await initializeClientDraftRecovery()
  expect(onSaveFailed).toHaveBeenCalledOnce()
})
