/*
 * Tests the side chat modules through their exported functions: draft conversion, the panel store,
 * file keeping, the parent snapshot and ending a chat. Host calls go to a fake host where a test
 * needs one. The stores are shared by the tests in this file and keep their content between them,
 * so a test that depends on an empty panel has to clear it first.
 */
import { expect, it, onTestFinished } from 'vitest'
import { testAgent, testCapabilities } from '../../agents/testAgent.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import { useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { listDraftAssetPaths } from '../../state/drafts/draftContent.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { endSideChat } from './endSideChat.ts'
import { keepSideChatFiles } from './keepSideChatFiles.ts'
import { revealSideChat } from './openSideChat.ts'
import { buildParentConversationSnapshot } from './parentSnapshot.ts'
import {
  draftContentFromSideChatEntry,
  initialSideChatSelection,
  sideChatPromptFromDraft,
} from './sideChatDraft.ts'
import {
  setSideChatPanelEntries,
  updateSideChatPanelEntry,
  useSideChatPanelStore,
} from './useSideChatPanelStore.ts'

/**
 * Both helpers make text segments; the selection flag alone is what the conversion uses to tell a
 * quote from written text.
 */
const text = (content: string): PromptSegment => ({ kind: 'text', content })
const quote = (content: string): PromptSegment => ({ kind: 'text', content, selection: true })

// Quotes A and B above a question travel as the prompt "A, B, Why?" with blank lines between, plus
// the two quote segments. On the way back, the quoted beginning is cut off the prompt to recover
// the question. A question above a quote, or a mention, sends all segments instead.
it.each<[string, PromptSegment[]]>([
  ['no text', []],
  ['a question', [text('Why?')]],
  ['only quotes', [quote('A'), text('\n\n'), quote('B')]],
  ['quotes above a question', [quote('A'), text('\n\n'), quote('B'), text('\n\nWhy?')]],
  ['a quote below a question', [text('Why?\n\n'), quote('A')]],
  ['a quote and a mention', [quote('A'), text('\n\nSee '), { kind: 'file', path: 'a.ts' }]],
])("a side chat's draft with %s survives the transfer to the desktop shell and back", (_name, segments) => {
  // The id has to match what the conversion builds from the index and the path. The index is 0
  // because files are put before the other segments.
  const attachments = [
    { id: 'side-att-0-/a/b.png', path: '/a/b.png', name: 'b.png', isImage: true, mimeType: 'image/png' },
  ]
  const draft = { segments, attachments }
  expect(draftContentFromSideChatEntry(sideChatPromptFromDraft(draft))).toEqual(draft)
})

it.each([
  ['asks before changes', ['auto', 'default', 'bypass'], { mode: 'agent', approvalPolicy: 'default' }],
  ['stays in plan mode if the agent never asks', ['build'], { mode: 'plan', approvalPolicy: 'auto' }],
])('a side chat of a thread in plan mode %s', (_name, policies, expected) => {
  const approvalPolicies = policies.map((id) => ({ id, label: id }))
  const agents = [testAgent('codex', testCapabilities(['m1'], { approvalPolicies }))]
  const source = testThread('a', { config: { model: 'm1', mode: 'plan', approvalPolicy: 'auto' } })
  // Has no selection, because an existing one would be returned unchanged and the source's config
  // would not be looked at.
  const entry = { source, title: '', context: null, prompt: '', autoStart: true }
  expect(initialSideChatSelection(entry, agents).config).toMatchObject(expected)
})

it('keeps half-written text in a side chat when the desktop shell sends that side chat again', () => {
  const entry = { id: 'one', source: testThread('a'), title: '', context: null, prompt: '', autoStart: false }
  setSideChatPanelEntries(entry, [entry])
  updateSideChatPanelEntry('one', 'Half a thought')
  // The copies have the same id but still the empty prompt, so taking them over as they are would
  // lose the typed text.
  setSideChatPanelEntries({ ...entry }, [{ ...entry }])
  expect(useSideChatPanelStore.getState().entries).toMatchObject({ a: { prompt: 'Half a thought' } })
})

it('the side chat panel stays hidden after a reload if the user had hidden it', () => {
  const entry = { id: 'one', source: testThread('a'), title: '', context: null, prompt: '', autoStart: false }
  const isOpen = () => usePanelStore.getState().sideChatPanelOpen
  // Clears what the previous test left in the store.
  setSideChatPanelEntries(null, [])
  setSideChatPanelEntries(entry, [entry])
  expect(isOpen()).toBe(true)
  usePanelStore.setState({ sideChatPanelOpen: false })
  // Resets only the side chat store; the panel store still holds the closed state that has to
  // survive.
  useSideChatPanelStore.setState({ entry: null, entries: {} }) // As on a new page.
  setSideChatPanelEntries(entry, [entry])
  expect(isOpen()).toBe(false)
  // The entry stays in the list but is no longer the shown one, so showing it again counts as a
  // new opening, unlike the repeat after the reload.
  setSideChatPanelEntries(null, [entry], ['one'])
  setSideChatPanelEntries(entry, [entry])
  expect(isOpen()).toBe(true)
})

it('focuses the composer of a side chat that is shown again', async () => {
  onTestFinished(stopFakeHosts)
  startFakeHost({ openSideChatPanel: () => undefined })
  const entry = { id: 'one', source: testThread('a'), title: '', context: null, prompt: '', autoStart: false }
  // The thread id matters, because revealSideChat requests the composer focus only for an entry
  // that has one.
  setSideChatPanelEntries({ ...entry, existingThreadId: 'chat' })
  usePanelStore.setState({ sideChatPanelOpen: false })
  await revealSideChat('a')
  expect(usePanelStore.getState().sideChatPanelOpen).toBe(true)
  expect(useAppStore.getState().pendingComposerFocusThreadId).toBe('chat')
})

it('keeps the files of an unsent question until its side chat is closed', () => {
  // Subscribes now and unsubscribes when the test ends, so that later tests don't trigger it.
  onTestFinished(keepSideChatFiles())
  // Must be a path that isClientDraftAssetPath accepts, or the filter would drop the attachment.
  const path = 'quorvane-draft-asset:1/Image%201.png'
  const kept = () =>
    Object.values(useAppStore.getState().threadDraftContents).flatMap((draft) => listDraftAssetPaths(draft))
  const entry = { id: 'one', source: testThread('a'), title: '', context: null, prompt: '', autoStart: false }
  setSideChatPanelEntries(entry, [entry])
  updateSideChatPanelEntry('one', 'What is this?', undefined, [{ kind: 'attachment', path }])
  expect(kept()).toEqual([path])
  setSideChatPanelEntries(null, [])
  expect(kept()).toEqual([])
})

/**
 * The random id keeps items apart, since the snapshot leaves out the first request by comparing
 * ids.
 */
const item = (type: string, payload: HostRuntimeItem['payload'], streams = {}): HostRuntimeItem => ({
  id: crypto.randomUUID(),
  type,
  state: 'completed',
  payload,
  streams,
})
const asked = (said: string) => item('user_message', { content: [{ kind: 'text', text: said }] })
/**
 * The empty message yields no text and is skipped, which makes "First" the first request.
 */
const history = [
  asked(''),
  asked('First'),
  asked('Small'),
  item(
    'command_execution',
    { command: 'make', exitCode: 2 },
    { command_output: `${'a'.repeat(7000)}\x1b[31m!` },
  ),
  asked('Last'),
]
/**
 * Cleaning removes the colour code, which leaves 7000 letters and the exclamation mark. The last
 * 6000 of these 7001 characters are 5999 letters and the mark.
 */
const command = `Command: make\nStatus: completed, exit 2\n[output truncated]\n${'a'.repeat(5999)}!`

// With 7000, the reserved room leaves less than 1000 characters. "Last" costs 12 with its gap and
// fits, the command's roughly 6000 don't, and "Small" is never reached. With 100, nothing is left
// at the start.
it.each([
  ['everything that fits', 20_000, ['User:\nFirst', 'User:\nSmall', command, 'User:\nLast']],
  [
    'only the first request and the newest turns if not everything fits',
    7000,
    ['User:\nFirst', '[earlier turns omitted]', 'User:\nLast'],
  ],
  ['the first request, even if that does not fit', 100, ['User:\nFirst', '[earlier turns omitted]']],
])("a side chat's snapshot of its conversation contains %s", async (_name, budget, parts) => {
  const readFirst = async () => history[1]
  const snapshot = await buildParentConversationSnapshot(history.toReversed(), budget, readFirst)
  // Splitting at blank lines works because no item here contains one; the first part is the
  // preamble.
  expect(snapshot?.text.split('\n\n').slice(1)).toEqual(parts)
})

it('includes the whole plan in the snapshot for a side chat', async () => {
  // These 1600 characters exceed the 500 allowed for ordinary tool arguments but stay below the
  // limit of 6000 for an item.
  const plan = '1. Bake\n'.repeat(200)
  const proposal = item('tool_call', { name: 'ExitPlanMode', args: { plan } })
  const snapshot = await buildParentConversationSnapshot([proposal], 20_000, async () => undefined)
  expect(snapshot?.text).toContain(plan)
})

it('tells the host the position of each item in a snapshot, and which items can still change', async () => {
  // A state other than completed is what marks an item as open.
  const goal = { ...item('goal', { objective: 'Bake', status: 'active' }), state: 'updated' as const }
  const items = [asked('First'), goal, asked('Last')]
  const snapshot = await buildParentConversationSnapshot(items.toReversed(), 20_000, async () => undefined)
  const told = snapshot?.items?.map(({ start, end, isOpen }) => [snapshot.text.slice(start, end), isOpen])
  expect(told).toEqual([
    ['User:\nFirst', false],
    ['Goal (active):\nBake', true],
    ['User:\nLast', false],
  ])
})

it('a side chat gets no snapshot of a conversation without text', async () => {
  // The budget is too small from the start, so the first request is asked for too. As that is
  // missing as well, the result is undefined instead of a preamble with nothing behind it.
  expect(await buildParentConversationSnapshot([asked('')], 100, async () => undefined)).toBeUndefined()
})

it('asks before it closes a side chat with a conversation or a draft', async () => {
  onTestFinished(stopFakeHosts)
  const { calls } = startFakeHost({ closeSideChatPanel: () => undefined })
  const end = async (threadId: string | undefined, isConfirmed: boolean, isWritten = false) => {
    const ended = endSideChat('source', threadId, isWritten)
    // Has to come before the await, because endSideChat waits for this answer. No question may be
    // open, hence the optional call.
    useAskedQuestion.getState().asked?.answer(isConfirmed)
    await ended
    return calls.length
  }
  // The numbers are running totals of host calls. A refusal leaves the total unchanged, and an
  // empty draft closes without a question, even though the answer passed here is false.
  expect(await end('chat', false)).toBe(0)
  expect(await end('chat', true)).toBe(1)
  expect(await end(undefined, false)).toBe(2)
  expect(await end(undefined, false, true)).toBe(2)
  expect(await end(undefined, true, true)).toBe(3)
})
