/*
 * Checks how opening threads, cycling through them and opening drafts change the app store, and
 * when an agent is resumed. The tests run the real actions against a fake host and read the
 * results back through `panes` and `wakened`. Every test starts with `t1` shown and `a` and `b`
 * inactive. Threads open in a later frame, so tests of the opened pane wait with `afterPaint`
 * before they look.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { HOME_PROJECT_ID } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { SCOPE_PRESETS, type Scope } from '../../../contracts/wire/scopes.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import { useFileEditorStore } from '../../../state/files/useFileEditorStore.ts'
import { fillThreadPorts, ports, type HistoryLoadOutcome } from '../../ports.ts'
import { resumeThread, resumeVisibleInactiveThreads } from '../sessions/resumeThread.ts'
import { showChat, startFakeHost, stopFakeHosts } from '../testActions.ts'
import { cycleThread } from './cycleThread.ts'
import { navigateToThread } from './navigateToThread.ts'
import { openNewThreadDraft } from './newThreadDrafts.ts'

const installed: HistoryLoadOutcome = {
  kind: 'installed',
  authoritative: true,
  declinedForNewerLiveTail: false,
}
/**
 * Both fields matter: navigation resumes only threads with the status `inactive`, and this agent
 * can be resumed with its config.
 */
const asleep: Partial<Thread> = { status: 'inactive', canResumeWithConfig: true }
const panes = () => {
  const { view } = useAppStore.getState()
  return view.kind === 'thread' ? view.panes : []
}
/**
 * A resumed thread shows up as a pending launch, so its key here is the sign that the agent was
 * woken.
 */
const wakened = () => Object.keys(useAppStore.getState().pendingThreadLaunches)
/**
 * Uses a real timer, which leaves time for the next frame and for the promises that follow it.
 */
const afterPaint = () => new Promise((resolve) => setTimeout(resolve, 60))

beforeEach(() => {
  showChat()
  startFakeHost()
  // History loads at once by default, so that only tests that replace this port have to deal with
  // loading.
  fillThreadPorts({ loadThreadHistoryFromHost: async () => installed })
  useAppStore.setState({ threads: ['t1', 'a', 'b'].map((id) => testThread(id, id === 't1' ? {} : asleep)) })
})
afterEach(() => {
  stopFakeHosts()
  fillThreadPorts({ loadThreadHistoryFromHost: null })
})

it('shows and resumes only the last of two threads opened in quick succession', async () => {
  navigateToThread('a')
  navigateToThread('b')
  // Nothing has changed yet, because both openings wait for a frame. The second call cancels the
  // first, so `a` must never be shown or woken.
  expect(panes()).toEqual(['t1'])
  await afterPaint()
  expect(panes()).toEqual(['b'])
  expect(wakened()).toEqual(['b'])
})

it('closes a file editor that covers a thread when the user opens that thread', () => {
  useFileEditorStore.getState().setOverlayMode('modal')
  // `t1` is already open. The editor closes synchronously at the start of the navigation, so no
  // wait is needed.
  navigateToThread('t1')
  expect(useFileEditorStore.getState().overlayMode).toBeNull()
})

it("resumes an agent only after the thread's history has loaded", async () => {
  // A placeholder until the port is called. From then on, `finish` resolves the load, and the test
  // decides when the history arrives.
  let finish = (_outcome: HistoryLoadOutcome) => {}
  ports.loadThreadHistoryFromHost = () => new Promise((resolve) => (finish = resolve))
  navigateToThread('a')
  await afterPaint()
  // The thread is visible while its history is still loading, but its agent must stay asleep until
  // `finish` runs.
  expect(panes()).toEqual(['a'])
  expect(wakened()).toEqual([])
  finish(installed)
  // The resume follows in promise callbacks after `finish`, so poll for it instead of expecting it
  // at once.
  await vi.waitFor(() => expect(wakened()).toEqual(['a']))
})

it('does not open a thread if the user has opened another page in the meantime', async () => {
  navigateToThread('a')
  // Changes the view before the frame comes. The opening must then give up and also clear its
  // pending thread, or that thread would stay marked as about to open.
  useAppStore.getState().openSchedules()
  await afterPaint()
  expect(useAppStore.getState().view).toEqual({ kind: 'schedules' })
  expect(useAppStore.getState().pendingActiveThreadId).toBeNull()
})

it('does not resume the agent of a thread that was opened only for reading', async () => {
  navigateToThread('a', { reopenRuntime: false })
  await afterPaint()
  // The hold set by `reopenRuntime: false` must also stop this general resume of visible threads,
  // not just the navigation itself.
  resumeVisibleInactiveThreads()
  expect(panes()).toEqual(['a'])
  expect(wakened()).toEqual([])
  // Opening the thread again without the option releases the hold, so the agent wakes this time.
  navigateToThread('a')
  await afterPaint()
  expect(wakened()).toEqual(['a'])
})

it('does not resume an agent if this device has read-only access', () => {
  useAppStore.setState({ threads: [testThread('a', { ...asleep, remoteServerId: 'desk' })] })
  // Only the scopes differ between the two calls. The server is online both times, so the missing
  // permission alone explains why the first resume does nothing.
  const pairWith = (scopes: readonly Scope[]) =>
    remoteServers.setState({
      servers: [{ desktopId: 'desk', scopes } as RemoteServer],
      runtime: { desk: { status: 'online', projects: [], threads: [] } },
    })
  pairWith(SCOPE_PRESETS.viewer)
  resumeThread('a')
  expect(wakened()).toEqual([])
  pairWith(SCOPE_PRESETS.operator)
  resumeThread('a')
  expect(wakened()).toEqual(['a'])
  // The servers live in a shared store, so empty it for the tests that follow.
  remoteServers.setState({ servers: [], runtime: {} })
})

it('cycles from the last thread to the first, and skips archived threads and disabled projects', async () => {
  useAppStore.setState({
    projects: [testProject('p1'), testProject('off', { disabled: true })],
    threads: [
      testThread('t1'),
      testThread('b'),
      testThread('gone', { archived: true }),
      testThread('other', { projectId: 'off' }),
    ],
  })
  // Only `t1` and `b` remain listed. A step in either direction from one must therefore reach the
  // other, and never `gone` or `other`.
  cycleThread(testThread('b'), 'next')
  await afterPaint()
  expect(panes()).toEqual(['t1'])
  cycleThread(testThread('t1'), 'previous')
  await afterPaint()
  expect(panes()).toEqual(['b'])
})

it("keeps the text of a project's draft when the user opens another project's draft", () => {
  const written = { segments: [{ kind: 'text' as const, content: 'Bake' }], attachments: [] }
  useAppStore.setState({ projects: [testProject('p1'), testProject('p2')], draftContents: { p1: written } })
  openNewThreadDraft('p1')
  openNewThreadDraft('p2')
  // The view shows that the second draft did open, so the text of `p1` survived a real switch.
  expect(useAppStore.getState()).toMatchObject({
    view: { kind: 'draft', projectId: 'p2' },
    draftContents: { p1: written },
  })
})

it('starts no new thread in Home if Home is disabled, even if the last thread was there', () => {
  useAppStore.setState({
    projects: [testProject(HOME_PROJECT_ID), testProject('p1')],
    view: { kind: 'home' },
    lastDraftProjectId: HOME_PROJECT_ID,
  })
  // The second round starts from the Home draft that the first one opened. With Home disabled, it
  // must still move on to `p1`.
  const opened = [true, false].map((homeScopeEnabled) => {
    useSharedSettingsStore.setState({ homeScopeEnabled })
    openNewThreadDraft()
    return useAppStore.getState().view
  })
  expect(opened).toMatchObject([{ projectId: HOME_PROJECT_ID }, { projectId: 'p1' }])
})
