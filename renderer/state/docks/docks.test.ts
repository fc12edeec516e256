/*
 * Checks what a thread's docks show: its goal, background tasks, collapsed state, hidden plan and
 * list of files. Most tests build a small runtime state with `runtime` and pass it straight to a
 * selector, while the last one goes through an app store. The dock stores and the selectors'
 * caches belong to their modules and aren't reset here, so what one test leaves behind is still
 * there for the next. Several tests share the thread id `t`, so a new test should take that into
 * account or use its own id.
 */
import { expect, it } from 'vitest'
import type { RuntimeItem, ThreadRuntimeState } from '../conversation/items/types.ts'
import { createTestStore, testThread } from '../app/testStore.ts'
import { useGoalDockDismissStore, useSubAgentDockDismissStore } from './dismissedDocks.ts'
import { type MessageLinks, resolveLinkTarget } from './resolveLinkTarget.ts'
import { selectThreadFileOutputs } from './threadFileOutputs.ts'
import { selectThreadGoalSummary, selectVisibleThreadGoal } from './threadGoal.ts'
import { hasVisibleTasks, taskListKey } from './useBackgroundTasksDockStore.ts'
import { migrateTodoDocks, useTodoDockStore } from './useTodoDockStore.ts'

/**
 * Shared by all calls of `runtime`, so two states of the same thread never have the same
 * structural version: the first gets 10, the second 20.
 */
let version = 0

/**
 * Builds the records that the selectors read for one thread. Items get the ids `i0`, `i1` and so
 * on by position, and are completed goals unless the given fields say otherwise. The casts hide
 * that the rest of the state is absent, so a selector that reads another field gets undefined.
 */
function runtime(threadId: string, ...items: Partial<RuntimeItem>[]) {
  const full = items.map(
    (item, index) =>
      ({
        id: `i${index}`,
        type: 'goal',
        state: 'completed',
        payload: {},
        streams: {},
        ...item,
      }) as RuntimeItem,
  )
  return {
    runtimeItemIdsByThread: { [threadId]: full.map(({ id }) => id) },
    runtimeItemsByIdByThread: { [threadId]: Object.fromEntries(full.map((item) => [item.id, item])) },
    runtimeStructuralVersionByThread: { [threadId]: (version += 10) },
  } as Partial<ThreadRuntimeState> as ThreadRuntimeState
}

/**
 * The payload replaces the empty default as a whole, because `runtime` spreads items only one
 * level deep.
 */
const goal = (objective: string, more = {}) => ({ payload: { objective, ...more } })

// The search runs from the newest item back. A cleared goal therefore hides the older one, and a
// `provider_handoff` ends the search before it reaches `old`. Line breaks and repeated spaces
// become one space, so ` new\n goal ` gives `new goal`.
it.each([
  ['the latest goal', [goal('old'), goal(' new\n goal ')], 'new goal'],
  ['no goal after it was cleared', [goal('old'), goal('old', { action: 'cleared' })], undefined],
  ['no goal without an objective', [goal(' \n')], undefined],
  ['no goal of an earlier agent', [goal('old'), { type: 'provider_handoff' as const }], undefined],
])('the goal dock shows %s', (name, items, objective) => {
  // The case's name doubles as the thread id, which keeps the cached summary of one case out of
  // the next.
  expect(selectThreadGoalSummary(runtime(name, ...items), name)?.objective).toBe(objective)
})

it('keeps a dismissed goal hidden until the agent updates it', () => {
  const before = runtime('t', goal('ship', { iterations: 1 }))
  const shown = selectThreadGoalSummary(before, 't')
  // Has equal data in new objects, so the selector can't recognize the item itself. It has to
  // compare the summaries and return the earlier one.
  const same = runtime('t', goal('ship', { iterations: 1 }))
  expect(selectThreadGoalSummary(same, 't')).toBe(shown)
  useGoalDockDismissStore.getState().dismiss('t', same.runtimeItemsByIdByThread.t!.i0!)
  const dismissed = useGoalDockDismissStore.getState().dismissedByThread.t
  expect(selectVisibleThreadGoal(same, 't', dismissed)).toBeNull()
  // The item's id is still `i0`. Only `iterations` differs, which changes the fingerprint and ends
  // the dismissal.
  const later = runtime('t', goal('ship', { iterations: 2 }))
  expect(selectVisibleThreadGoal(later, 't', dismissed)).toMatchObject({ status: 'active', iterations: 2 })
})

it('shows a dismissed task list again when another task starts', () => {
  const task = { taskId: '1', kind: 'command' as const, category: 'command' as const, description: 'build' }
  const dismissed = taskListKey([task])
  // Progress isn't part of the key, so a running task that moves to 50% doesn't bring the list
  // back.
  expect(hasVisibleTasks([{ ...task, progress: '50%' }], dismissed)).toBe(false)
  expect(hasVisibleTasks([task, { ...task, taskId: '2' }], dismissed)).toBe(true)
  expect(hasVisibleTasks([], undefined)).toBe(false)
})

it('remembers for each thread whether its docks are collapsed, and which plan is hidden', () => {
  // Reads the state anew on each call, because a state taken earlier wouldn't show later changes.
  const docks = () => useTodoDockStore.getState()
  docks().setCollapsed('t', true)
  docks().retire('t', 'plan')
  // Without an id, and for a thread without a record, there is nothing to change. No record for
  // `other` may appear.
  docks().retire('other')
  expect(docks().byThreadId).toEqual({ t: { collapsed: true, retiredSourceItemId: 'plan' } })
  docks().retire('t')
  expect(docks().byThreadId).toEqual({ t: { collapsed: true } })
  const agents = useSubAgentDockDismissStore.getState()
  agents.dismissMany('t', ['a', 'b'])
  const { dismissedByThread } = useSubAgentDockDismissStore.getState()
  // `a` is already dismissed, so the store must keep the very same record.
  agents.dismiss('t', 'a')
  expect(useSubAgentDockDismissStore.getState().dismissedByThread).toBe(dismissedByThread)
})

it('reads the dock settings that earlier versions stored', () => {
  expect(migrateTodoDocks({ collapsed: true }, 1)).toEqual({ defaultCollapsed: true, byThreadId: {} })
  // Only a real `true` counts as collapsed, so `'yes'` becomes false. The numeric plan id is
  // dropped, and the null record of `b` is left out entirely.
  const byThreadId = {
    a: { collapsed: 'yes', retiredSourceItemId: 1 },
    b: null,
    c: { collapsed: true, retiredSourceItemId: 'p' },
  }
  expect(migrateTodoDocks({ byThreadId }, 2)).toEqual({
    defaultCollapsed: false,
    byThreadId: { a: { collapsed: false }, c: { collapsed: true, retiredSourceItemId: 'p' } },
  })
})

const links: MessageLinks = {
  listAddresses: (markdown) => [...markdown.matchAll(/\]\((.*?)\)/g)].map(([, address]) => address!),
  formatterFor: () => undefined,
  parseLocalLink: (address) => {
    if (!address.startsWith('https://local/')) return undefined
    const path = address.slice('https://local/'.length)
    return path ? { kind: path.endsWith('/') ? 'folder' : 'file', path } : 'unreadable'
  },
  parseProjectPath: (text) => {
    const [, path, line] = /^([^\s:]*\/[^\s:]+):(\d+)$/.exec(text) ?? []
    return path ? { kind: 'file', path, line: Number(line) } : undefined
  },
}

// A line number turns even a PDF into an artifact. Local paths are decoded, whereas a web address
// stays as it is and only its name is decoded.
it.each([
  [
    'https://example.com/a%20b.pdf?x=1',
    { target: 'https://example.com/a%20b.pdf?x=1', name: 'a b.pdf', external: true, category: 'file' },
  ],
  ['docs/notes.md:12', { target: 'docs/notes.md', category: 'artifact' }],
  ['docs/report.pdf:3', { target: 'docs/report.pdf', category: 'artifact' }],
  ['report%20one.pdf', { target: 'report one.pdf', category: 'file' }],
  ['file:///C:/out/a.csv', { target: 'C:/out/a.csv', name: 'a.csv', category: 'file' }],
  ['file://share/out/a.csv', { target: '//share/out/a.csv' }],
  ['https://local//C:/out/a.ts', { target: 'C:/out/a.ts', category: 'artifact' }],
])('the link %s leads to a file that the agent made: %j', (address, expected) => {
  expect(resolveLinkTarget(address, links)).toMatchObject(expected)
})

// `report.pdf:3` is rejected because `report.pdf:` has the form of a URL scheme, and `100%.pdf`
// because it can't be decoded.
it.each([
  'https://example.com/page',
  'mailto:a@example.com',
  'report.pdf:3',
  'https://local/src/',
  'https://local/',
  'shot.png',
  'clip.mp4',
  '100%.pdf',
])('the link %s is not listed as a file that the agent made', (address) => {
  expect(resolveLinkTarget(address, links)).toBeNull()
})

it('lists each file of a thread once, newest first', async () => {
  const message = (
    type: 'user_message' | 'assistant_message',
    text: string,
    files: object[] = [],
    more = {},
  ) => ({
    type,
    payload: { content: files.map((file) => ({ kind: 'file', ...file })) },
    streams: { assistant_text: text },
    ...more,
  })
  // `/up/1.pdf` is found three times: first as a citation, then as a plain link, which makes it a
  // file, and last as the attachment, which supplies the name `Offer.pdf`. It keeps the place of
  // its newest mention, so it comes first. The picture and the unfinished message add nothing.
  const state = runtime(
    't',
    message('user_message', '', [{ path: '/up/1.pdf', name: 'Offer.pdf' }, { path: '/up/a.png' }]),
    message('assistant_message', '[a](src/b.ts) [b](src/a.ts)'),
    message('assistant_message', '[again](/up/1.pdf:1) [again](/up/1.pdf)'),
    message('assistant_message', '[soon](soon.pdf)', [], { state: 'started' }),
  )
  const store = await createTestStore({ ...state, threads: [testThread('t')] })
  const outputs = selectThreadFileOutputs(store.getState(), 't')
  expect(outputs.all.map(({ name, category }) => `${name} ${category}`)).toEqual([
    'Offer.pdf file',
    'b.ts artifact',
    'a.ts artifact',
  ])
  expect(outputs.files).toHaveLength(1)
  // Changes a part of the state that the file list doesn't depend on, so the same object must come
  // back.
  store.setState({ view: { kind: 'schedules' } })
  expect(selectThreadFileOutputs(store.getState(), 't')).toBe(outputs)
})
