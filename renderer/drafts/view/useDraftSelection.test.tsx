/*
 * Runs the selection hook against the real stores, with only the remote client replaced. A
 * selection is made through the hook or through a second draft store, then read back from the same
 * hook or from a newly mounted one, which shows what was stored and not just held in React state.
 * Nothing here resets the stores between tests, so each test uses its own project ids, and
 * `claude` stays disabled after the first one.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { testAgent, testCapabilities } from '../../agents/testAgent.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { DEFAULT_SHARED_SETTINGS } from '../../contracts/settings/sharedSettings.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { moveDraftToGroupMember } from '../../projects/groups/moveDraftToGroupMember.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { ComposerDraftStore } from '../../state/drafts/composerDraftStore.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { useDraftSelection } from './useDraftSelection.ts'

// The remote machine disables `codex` and the local one disables `claude`. With opposite settings,
// reading those of the wrong machine gives the wrong agent instead of passing by chance.
vi.mock('../../remote/clients/withClient.ts', () => ({
  withClient: async () => ({ ...DEFAULT_SHARED_SETTINGS, disabledAgents: ['codex'] }),
}))

it("offers the agents that are enabled on the project's machine", async () => {
  useSharedSettingsStore.setState({ disabledAgents: ['claude'] })
  remoteServers.setState({ runtime: { attic: { status: 'online', projects: [], threads: [] } } })
  const agentStatuses = ['claude', 'codex'].map((kind) => testAgent(kind, testCapabilities(['oak'])))
  const offeredIn = async (remoteServerId?: string) => {
    const project = testProject('oven', { ...(remoteServerId && { remoteServerId }) })
    const { result } = await renderHook(() => useDraftSelection({ project, agentStatuses }))
    // Returns a getter instead of the list, because `expect.poll` must read the hook's latest
    // result at each attempt.
    return () => result.current.agents.map(({ kind }) => kind)
  }
  expect((await offeredIn())()).toEqual(['codex'])
  // The remote settings arrive asynchronously, so this result needs polling, unlike the local one.
  await expect.poll(await offeredIn('attic')).toEqual(['claude'])
})

it('keeps the enabled tools when the user leaves the draft and returns', async () => {
  const agentStatuses = [testAgent('codex', testCapabilities(['oak']))]
  const show = () => renderHook(() => useDraftSelection({ project: testProject('mill'), agentStatuses }))
  const { result, act, unmount } = await show()
  // Both patches run before the next render. The second keeps the first one's flag because
  // `changeTools` reads the current flags from the store, not from the rendered `tools`.
  await act(() => {
    result.current.patch({ browserMcp: true })
    result.current.patch({ computerUse: true })
  })
  await unmount()
  expect((await show()).result.current.launchConfig).toMatchObject({ browserMcp: true, computerUse: true })
})

it('names the selected agent if another one replaces it because it is no longer installed', async () => {
  const [codex, gemini] = ['codex', 'gemini'].map((kind) => testAgent(kind, testCapabilities(['oak'])))
  const project = testProject('loom')
  const show = (...agentStatuses: AgentStatus[]) =>
    renderHook(() => useDraftSelection({ project, agentStatuses }))
  const { result, act, unmount } = await show(codex!, gemini!)
  // Picking a model also saves the selection for the draft, so the hook mounted later starts with
  // `gemini` as the user's choice.
  await act(() => void result.current.pickModel({ agentKind: 'gemini', model: 'oak' }))
  expect(result.current.missingAgentKind).toBeUndefined()
  await unmount()
  // An agent that isn't installed is filtered out, so `codex` takes over, while the stored
  // selection still names `gemini`. The difference between the two is what `missingAgentKind`
  // reports.
  const later = await show(codex!, { ...gemini!, installed: false })
  expect(later.result.current).toMatchObject({
    missingAgentKind: 'gemini',
    selection: { agentKind: 'codex' },
  })
  // An explicit pick takes precedence over the stored selection. The wanted and the effective
  // agent are then both `codex`, and the notice goes away.
  await later.act(() => void later.result.current.pickModel({ agentKind: 'codex', model: 'oak' }))
  expect(later.result.current.missingAgentKind).toBeUndefined()
})

it('keeps plan mode when a draft moves to another project, until the user turns it off', async () => {
  const agentStatuses = [testAgent('codex', { ...testCapabilities(['oak']), modes: ['agent', 'plan'] })]
  const content = { segments: [{ kind: 'text' as const, content: 'Saw' }], attachments: [] }
  useAppStore.setState({ projects: [testProject('shed'), testProject('yard')] })
  const show = (id: string) =>
    renderHook(() => useDraftSelection({ project: testProject(id), agentStatuses }))
  const { result, act } = await show('shed')
  useAppStore.getState().saveDraftContent('shed', content)
  await act(() => result.current.patch({ mode: 'plan' }))
  moveDraftToGroupMember('shed', 'yard', { onSelectProject: () => undefined })
  // Mounted only after the move, so plan mode can't come from the first hook's state.
  const yard = await show('yard')
  expect(yard.result.current.launchConfig).toMatchObject({ mode: 'plan' })
  // Turning plan mode off is a choice too, and must travel back with the draft to the project
  // where plan mode was first selected.
  await yard.act(() => yard.result.current.patch({ mode: 'agent' }))
  moveDraftToGroupMember('yard', 'shed', { onSelectProject: () => undefined })
  expect((await show('shed')).result.current.launchConfig).toMatchObject({ mode: 'agent' })
})

it("adopts another window's selection for the same draft, until that window sends the draft", async () => {
  const agentStatuses = [
    testAgent('codex', { ...testCapabilities(['oak', 'elm']), modes: ['agent', 'plan'] }),
  ]
  const project = testProject('pier')
  useAppStore.setState({ projects: [project] })
  const { result, act } = await renderHook(() => useDraftSelection({ project, agentStatuses }))
  await act(() => void result.current.pickModel({ agentKind: 'codex', model: 'elm' }))
  await act(() => result.current.changeWorktreeMode('new'))
  await getComposerDraftStore()?.flushRequired()
  // A second store on the same `localStorage` plays the part of the other window. The first store
  // is flushed before, so that its selection is already there.
  const other = new ComposerDraftStore({
    storage: localStorage,
    database: () => null,
    newId: () => crypto.randomUUID(),
    onSaveFailure: () => undefined,
  })
  // Browsers send `storage` events only to other windows, not to the one that wrote, so the test
  // dispatches the event itself. The flush comes first because the hook rereads the storage as
  // soon as the event arrives.
  const tell = () => {
    other.flush()
    window.dispatchEvent(new StorageEvent('storage'))
  }
  other.save('project', 'pier', { segments: [{ kind: 'text', content: 'Saw' }], attachments: [] })
  const chosen = {
    ...result.current.selection!.config,
    agentKind: 'codex',
    mode: 'plan' as const,
    worktreeMode: false,
  }
  // This record differs from the last one that the hook knows in `mode` and `worktreeMode`, which
  // makes the hook start anew from it. The false `worktreeMode` is read back as `none`.
  other.saveSelection('project', 'pier', chosen)
  await act(tell)
  expect(result.current).toMatchObject({
    worktreeMode: 'none',
    launchConfig: { model: 'elm', mode: 'plan' },
  })
  // With no stored selection left, the hook falls back to the project's last configuration.
  // `changeWorktreeMode('new')` wrote that one, while the other store saved its choice only for
  // the draft.
  other.remove('project', 'pier', true)
  await act(tell)
  // The next draft starts with the project's last selection, not with the one at the time when this composer
  // opened.
  expect(result.current).toMatchObject({ worktreeMode: 'new', launchConfig: { mode: 'agent' } })
})
