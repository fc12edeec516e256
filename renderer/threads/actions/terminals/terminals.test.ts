/*
 * Tests terminals and panels against the real stores, with a fake host in place of the real one.
 * Scripts aren't run: a mock collects them, and a test plays the shell by calling their callbacks
 * itself. Stores outlive a single test, so the hooks reset the shared ones, and a test that uses
 * another store cleans up after itself. Tests often put tabs straight into the store, which gives
 * them a state such as the one after a reload, when the tab is known but its shell was not
 * launched by this window.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject } from '../../../state/app/testStore.ts'
import { createDraftPaneId } from '../../../state/drafts/draftPaneId.ts'
import { createPlaceholder } from '../../../state/files/fileEditorBuffer.ts'
import { makeFilesRootContext } from '../../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { dockPanelTab } from '../panels/dockPanelTab.ts'
import { openFilesPanel } from '../panels/openFilesPanel.ts'
import { openGitReview } from '../panels/openGitReview.ts'
import { shellOwnerOf } from '../../../runtime/routing/shellOwners.ts'
import { remoteProjectId } from '../../../runtime/values/remoteIds.ts'
import { startFakeHost, stopFakeHosts } from '../testActions.ts'
import { closeIdleTerminals, endProjectTerminals } from './closeFolderTerminals.ts'
import { runProjectAction, stopProjectAction } from './projectActions.ts'
import { closeProjectTerminalTab, openProjectTerminal } from './projectTerminal.ts'
import { handleShellExited } from './shellEvents.ts'
import { TerminalOutputBuffer } from '../../../terminal/shell/TerminalOutputBuffer.ts'
import { useHomeShellTabsStore } from '../../../terminal/shell/useHomeShellTabsStore.ts'
import { useTerminalOutputStore } from '../../../terminal/shell/useTerminalOutputStore.ts'
import type { ShellScript } from '../../../terminal/shell/runShellScript.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

/**
 * Read while the module loads, before a test can change anything. `afterEach` puts these back as
 * whole states, so that keys added by a test disappear too.
 */
const initialPanels = usePanelStore.getState()
const initialSettings = useSharedSettingsStore.getState()
const shell = useShellTabStore
/**
 * Vitest moves `vi.mock` calls above the imports, so what their factories use must be hoisted as
 * well. Otherwise it wouldn't be initialized yet.
 */
const scripts = vi.hoisted((): ShellScript[] => [])
const phone = vi.hoisted(() => ({ is: false }))
// Reads `phone.is` at each call, so a test can switch the layout after the modules have loaded.
vi.mock('../../../runtime/values/viewport.ts', () => ({ isCompactLayout: () => phone.is }))
vi.mock('../../../terminal/shell/runShellScript.ts', () => ({
  runShellScriptWithCompletion: (script: ShellScript) => scripts.push(script),
}))

beforeEach(() => {
  // Empties the array in place, because the mock keeps pushing to this same one.
  scripts.length = 0
  shell.setState(shell.getInitialState())
  startFakeHost()
  useAppStore.setState({
    projects: [
      testProject('p1', { scripts: { actions: [{ id: 'dev', name: 'Dev', command: 'npm start' }] } }),
    ],
  })
})
afterEach(() => {
  phone.is = false
  useFileEditorStore.getState().clearSession()
  stopFakeHosts()
  usePanelStore.setState(initialPanels, true)
  useSharedSettingsStore.setState(initialSettings, true)
})

const tabIds = () => shell.getState().tabs.map(({ id }) => id)

it("keeps exactly the newest characters of a shell's output when its buffer is full", () => {
  const buffer = new TerminalOutputBuffer(10)
  buffer.append('abcdef')
  buffer.append('ghijkl', { fromCursor: 6, columns: 80 })
  // Twelve characters went into a buffer for ten, so the oldest two, `ab`, are gone.
  expect(buffer.readTail(100)).toBe('cdefghijkl')
  expect(buffer.readTail(4)).toBe('ijkl')
  expect(buffer.readTail(0)).toBe('')
  // Cursors count from the start of all output, not of what is kept. The second text therefore
  // covers 6 to 12, although the buffer holds ten characters.
  expect(buffer.readColumnChanges(6, 12)).toEqual([{ fromCursor: 6, columns: 80 }])
  expect(buffer.readColumnChanges(0, 6)).toBeUndefined()
})

it('names global terminals after the program in them', () => {
  const { addTab, updateTabTitle, removeTab } = useHomeShellTabsStore.getState()
  const { id } = addTab()
  const title = () => useHomeShellTabsStore.getState().tabs[0]?.title
  updateTabTitle(id, 'C:\\Tools\\bash.exe')
  expect(title()).toBe('bash')
  // This title leaves the earlier name in place, unlike the path of a program above, which is
  // shortened to its base name without `.exe`.
  updateTabTitle(id, '/mnt/wsl')
  expect(title()).toBe('bash')
  // `beforeEach` doesn't reset the store of home terminals, so the tab would remain for later
  // tests.
  removeTab(id)
})

it('numbers terminals of the same name, and keeps the numbers when others close', () => {
  const { addTab, splitTab, updateTabTitle, removeTab } = shell.getState()
  const titles = () => shell.getState().tabs.map(({ title }) => title)
  const [first, second, third] = ['bakery', 'bakery', 'bakery'].map((name) => addTab('p1', name))
  // Numbers count per project, so the first `bakery` of `p2` gets none.
  addTab('p2', 'bakery')
  expect(titles()).toEqual(['bakery', 'bakery 2', 'bakery 3', 'bakery'])
  removeTab(first!.id)
  // Shells report their folder at each prompt.
  for (const { id } of [second!, third!]) updateTabTitle(id, 'ada@mill: ~/code/bakery')
  expect(titles()).toEqual(['bakery 2', 'bakery 3', 'bakery'])
  // While the third tab is called `vim`, a new tab takes the plain name, which is free since the
  // first one closed. When the third is `bakery` again, it gets its 3 back instead of a new
  // number.
  updateTabTitle(third!.id, 'vim')
  addTab('p1', 'bakery')
  updateTabTitle(third!.id, 'bakery')
  expect(titles()).toEqual(['bakery 2', 'bakery 3', 'bakery', 'bakery'])
  // A split shell is numbered along with the tabs. The plain name, 2 and 3 are in use in `p1`, so
  // it becomes 4.
  updateTabTitle(splitTab(second!.id), 'bakery')
  expect(shell.getState().tabs[0]?.splitTitle).toBe('bakery 4')
})

describe('the terminal of a project', () => {
  // The columns after the position are the tab beside the terminal and the expected panel state.
  // Closing the right panel clears the active project. Where the panel stays, at the bottom or
  // because files are beside the terminal, the terminal is merely hidden and keeps its project.
  it.each([
    ['at the bottom', 'terminal', 'bottom', undefined, { isOpen: false, activeProjectId: 'p1' }],
    ['at the right', 'terminal', 'right', undefined, { isOpen: false, activeProjectId: null }],
    ['at the right beside the files', 'files', 'right', 'files', { isOpen: false, activeProjectId: 'p1' }],
  ] as const)(
    'when closed %s, leaves the tab "%s" selected',
    (_place, left, terminalPosition, beside, panel) => {
      useSharedSettingsStore.setState({ terminalPosition })
      openProjectTerminal('p1')
      // Set by hand after opening, so that the row for the bottom also starts with `terminal`
      // selected at the right. That shows that closing at the bottom leaves the right panel alone.
      usePanelStore.setState({
        rightPanelTab: 'terminal',
        rightPanelSplit: beside ? { tab: beside, placement: 'left' } : null,
      })
      expect(closeProjectTerminalTab(shell.getState().tabs[0]!)).toBe(true)
      expect(usePanelStore.getState()).toMatchObject({ rightPanelTab: left, rightPanelSplit: null })
      expect(shell.getState()).toMatchObject(panel)
    },
  )

  it('reopens with the shell that was active', () => {
    openProjectTerminal('p1')
    const second = shell.getState().addTab('p1', 'second')
    shell.getState().setActiveTab(second.id)
    // The first call hides the terminal, since it shows this folder. The second finds it closed
    // and opens it, and must prefer the active tab to the first one of the folder.
    openProjectTerminal('p1', null, { toggleCloseIfActive: true })
    openProjectTerminal('p1', null, { toggleCloseIfActive: true })
    expect(shell.getState()).toMatchObject({ isOpen: true, activeTabId: second.id })
  })

  it('closes a split tab when both of its shells have ended', () => {
    shell.setState({ tabs: [{ id: 'main', splitId: 'side', projectId: 'p1', title: '', createdAt: '' }] })
    // The tab stays, marked as having lost its main shell. The exit of `side` then finds that mark
    // and closes the whole tab, where it would otherwise close just the split.
    handleShellExited('main')
    expect(tabIds()).toEqual(['main'])
    handleShellExited('side')
    expect(tabIds()).toEqual([])
  })

  // The numbers are the shell's age in milliseconds, its exit code and the expected count of
  // errors. An error needs a code other than 0 and an age of at most 2000, so 127 at age 0 reports
  // one, and 1 after 60000 doesn't.
  it.each([
    ['that fails to start shows an error', 0, 127, 1],
    ['that the user closes shows no error', 0, 0, 0],
    ['that fails after running for a while shows no error', 60_000, 1, 0],
  ])('a shell %s', (_how, age, exitCode, notices) => {
    const warn = vi.spyOn(toast, 'danger')
    const createdAt = new Date(Date.now() - age).toISOString()
    shell.setState({ tabs: [{ id: 'main', projectId: 'p1', title: '', createdAt }] })
    handleShellExited('main', exitCode)
    expect(tabIds()).toEqual([])
    expect(warn).toHaveBeenCalledTimes(notices)
    // `afterEach` doesn't restore mocks, so the count would carry over into the next row.
    warn.mockRestore()
  })

  it('closes the idle terminals of a finished worktree, but none that was opened a moment ago', async () => {
    const tab = (id: string) => ({ id, projectId: 'p1', worktreePath: '/wt', title: '', createdAt: '' })
    shell.setState({ tabs: [tab('idle')] })
    startFakeHost({ readTerminalProgram: () => null, closeThread: () => undefined })
    // Deliberately not awaited. The call has picked its tabs by the time it returns and now waits
    // for the host, so `new` appears in between. It is in the same worktree, and is spared because
    // its id wasn't among those picked.
    const closed = closeIdleTerminals('/wt', undefined)
    shell.setState({ tabs: [tab('idle'), tab('new')] })
    await closed
    expect(tabIds()).toEqual(['new'])
  })

  it('ends the shells of a removed project on their own host, even after a reload', async () => {
    const projectId = remoteProjectId('far', 'p2')
    // No project with this id is in the app store, so the owner has to be found from the tab
    // itself.
    shell.setState({ tabs: [{ id: 'shell:far', projectId, title: '', createdAt: '' }] })
    const { called } = startFakeHost({ closeThread: () => undefined })
    await endProjectTerminals(projectId)
    // The terminal belongs to another host, which isn't connected here, and this window's host must not be
    // called.
    expect([shellOwnerOf('shell:far'), called('closeThread')]).toEqual(['far', []])
  })

  it('stops an action on its own host, even after a reload', () => {
    const projectId = remoteProjectId('far', 'p2')
    useAppStore.setState({ projects: [testProject(projectId, { remoteServerId: 'far' })] })
    const tab = { id: 'shell:run', projectId, runActionId: 'dev', title: '', createdAt: '' }
    shell.setState({ tabs: [tab], runningTabs: { 'shell:run': true } })
    stopProjectAction(projectId, 'dev')
    // The owner is registered before the shell is closed. Otherwise the request to close it
    // couldn't be routed to `far`.
    expect(shellOwnerOf('shell:run')).toBe('far')
  })

  it('shows the latest run of an action, and its output when it is over', () => {
    const output = () => useTerminalOutputStore.getState().readTail(tabIds()[0]!, 100)
    runProjectAction('p1', 'dev')
    // Finds the tab of the first run, ends that run and reuses the tab under a renewed id, so
    // there is still one tab.
    runProjectAction('p1', 'dev')
    const [first, second] = scripts
    expect(tabIds()).toHaveLength(1)
    // A late completion of the first run carries the id from before the renewal, so it must not
    // mark the second run as ended.
    first?.onCompleted(0, 'marker')
    expect(shell.getState().runningTabs).not.toEqual({})
    second?.onOutput?.('ready')
    second?.onCompleted(0, 'marker')
    // Would close an ordinary terminal, but a tab with a `runActionId` stays, so that its output
    // can be read.
    handleShellExited(tabIds()[0]!)
    expect(shell.getState().runningTabs).toEqual({})
    expect(tabIds()).toHaveLength(1)
    expect(output()).toBe('ready')
  })
})

describe('panels', () => {
  it('git review closes when it is requested again, unless it was moved to another dock', () => {
    const isOpen = () => usePanelStore.getState().gitReviewContext !== null
    openGitReview('p1', '/wt')
    expect(isOpen()).toBe(true)
    openGitReview('p1', '/wt')
    expect(isOpen()).toBe(false)
    dockPanelTab('git', { zone: 'bottom-panel', placement: 'left' })
    openGitReview('p1')
    openGitReview('p1')
    expect(isOpen()).toBe(true)
  })

  it('open with the project of the focused draft', () => {
    const pane = createDraftPaneId('p2')
    // `p1` comes first in the list, so taking the first project instead of the draft's would fail
    // the test.
    useAppStore.setState({
      projects: [testProject('p1'), testProject('p2')],
      view: { kind: 'thread', panes: [pane] },
    })
    dockPanelTab('git', { zone: 'right-panel', placement: 'top' })
    expect(usePanelStore.getState().gitReviewContext).toEqual({ projectId: 'p2' })
  })

  it('on a phone, show the requested page, unless it would replace a file with unsaved changes', () => {
    phone.is = true
    const shown = () => {
      const { mobileUtilityPage, rightPanelTab, gitReviewContext } = usePanelStore.getState()
      return [mobileUtilityPage, rightPanelTab, gitReviewContext?.projectId]
    }
    const other = testProject('p2')
    useAppStore.setState({ projects: [testProject('p1'), other] })
    openFilesPanel('p1')
    expect(shown()).toEqual(['workspace', 'files', 'p1'])
    openGitReview('p1')
    expect(shown()).toEqual(['workspace', 'git', 'p1'])

    // The unsaved file belongs to `p2`. Opening the files of `p1` would have to replace it, so the
    // request is ignored and the git page stays.
    const rootContext = makeFilesRootContext(other)
    const buffers = { a: { ...createPlaceholder('a', ''), isDirty: true } }
    useFileEditorStore.setState({ rootContext, buffers })
    openFilesPanel('p1')
    expect(shown()).toEqual(['workspace', 'git', 'p1'])
    // `toBe` compares identity, so even an equal copy of the buffers would fail.
    expect(useFileEditorStore.getState().buffers).toBe(buffers)
  })

  it('do not dock the terminal in the bottom panel, where it has its own place', () => {
    dockPanelTab('terminal', { zone: 'bottom-panel', placement: 'left' })
    expect(usePanelStore.getState().bottomPanelDocks).toEqual({ left: null, right: null })
  })
})
