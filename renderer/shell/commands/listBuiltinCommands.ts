/*
 * Defines the built-in commands as one constant table and filters it by what the window offers at
 * the moment of the call. Because the table is built only once, when the module loads, its entries
 * hold no project or thread: the `run` functions look up their target when they are called, many
 * of them through the `with…` wrappers. Two conditions apply at different times: `isOffered`
 * decides here whether a command is listed, while `when` is only carried along for
 * `isCommandEnabled`. Commands that act on the focus pass on `target`, because the palette takes
 * the focus away from the element the user meant.
 */
import { openNewBrowserTab } from '../../browser/commands.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { requestAddressFocus } from '../../browser/toolbar/useAddressFocusStore.ts'
import {
  MARKDOWN_PREVIEW_WHEN,
  TOGGLE_MARKDOWN_PREVIEW_COMMAND,
} from '../../contracts/settings/keybindings.ts'
import { saveOpenFile } from '../../files/editor/saveOpenFile.ts'
import { msg } from '../../frame/text/t.ts'
import { addExistingProjectFolder } from '../../projects/create/localProjects.ts'
import { selectBrowserPanelAvailable } from '../../remote/browserClient/selectBoundServer.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { useSidebarUiStore } from '../../sidebar/useSidebarUiStore.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { expandSidebar, toggleSidebar } from '../../state/panels/useSidebarOverlayStore.ts'
import { archiveThreadCommand } from '../../threads/actions/catalog/threadCommands.ts'
import { cycleProjectThread, cycleThread } from '../../threads/actions/navigation/cycleThread.ts'
import {
  draftProjectBeside,
  openNewThreadDraft,
  openNewThreadDraftSideBySide,
} from '../../threads/actions/navigation/newThreadDrafts.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { focusOpenedPanel } from './focusOpenedPanel.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { openProjectTerminal } from '../../threads/actions/terminals/projectTerminal.ts'
import { openFindForFocus } from '../find/openFindForFocus.ts'
import { useFindFocusStore } from '../find/useFindFocusStore.ts'
import { uncoverPanes } from '../layout/dismissSidePanel.ts'
import { serviceUrls } from '../serviceUrls.ts'
import { useWhatsNewStore } from '../news/useWhatsNewStore.ts'
import { usePaletteStore } from '../palette/usePaletteStore.ts'
import { toggleBrowserPanel } from '../toolbar/panelToggles.ts'
import type { CommandContext, CommandRegistryEntry } from './command.ts'
import {
  closeActiveEditorTab,
  cycleTabsInFocus,
  focusBrowserAddressBar,
  openEditorFromArgs,
  runTerminalCommand,
} from './panelCommandRuns.ts'
import { type CommandTarget, resolveCommandTarget, resolveThreadInFocus } from './resolveCommandTarget.ts'
import { closeFocusedPane, cycleRecentThread, toggleStarOrFavorite } from './threadCommandRuns.ts'

/** Returns the commands that this window can run. */
export function listBuiltinCommands(): CommandRegistryEntry[] {
  // A command without `isOffered` is listed. The check runs again on each call, so a caller that
  // keeps the list can hold commands that are no longer offered.
  return BUILTIN_COMMANDS.filter(({ isOffered }) => isOffered?.() ?? true)
}

const APP = 'Quorvane'
const PROJECT = msg('Project')
const THREAD = msg('Thread')
const TERMINAL = msg('Terminal')
const EDITOR = msg('Editor')
const BROWSER = msg('Browser')

/**
 * Leaves the keys for switching threads to the editor, the terminal and the built-in browser while
 * one of them has the focus.
 */
const NAVIGATION = 'hasThread && !editorFocus && !terminalFocus && !browserFocus'
const TAB_FOCUS = 'editorFocus || terminalFocus'

/**
 * Resolves the target when the command runs, not when it is listed. Without a project the command
 * does nothing, which matters because a `when` clause may have been evaluated earlier. The result
 * is returned so that a rejected promise reaches `runCommand`, which shows the failure.
 */
const withProject =
  (run: (project: Project, target: CommandTarget, args: unknown) => unknown) => (args: unknown) => {
    const target = resolveCommandTarget()
    return target.project && run(target.project, target, args)
  }

/**
 * Uses the thread of the command target and ignores the focused element, unlike
 * `withThreadInFocus`. Switching threads therefore starts from that thread even if a sidebar row
 * has the focus.
 */
const withThread = (run: (thread: Thread) => unknown) => () => {
  const { thread } = resolveCommandTarget()
  return thread && run(thread)
}

/**
 * Returns a command that runs for the thread with the focus. That may be a row in the sidebar instead of the
 * open thread.
 */
const withThreadInFocus =
  (run: (thread: Thread) => unknown) =>
  (_args: unknown, { target }: CommandContext) => {
    // `target` has to be passed on: by the time a command chosen in the palette runs, the active
    // element may no longer be the row that the user had focused.
    const thread = resolveThreadInFocus(target)
    return thread && run(thread)
  }

/**
 * Shared by `palette.open` and `thread.search.open`, so a key bound to either one opens the same
 * palette.
 */
const openPalette = () => usePaletteStore.getState().open()
/**
 * Serves both `files.open` and `files.toggle`. The call may also close the panel, so the store is
 * read afterwards, and the search field is only asked to take the focus if the panel still has a
 * context. Compact layouts skip this step.
 */
const toggleFiles = withProject(({ id }, { worktreePath }) => {
  openFilesPanel(id, worktreePath, { toggleCloseIfActive: true })
  // Focus the search field of the files panel, so that the user can type a file's name at once.
  if (usePanelStore.getState().filesPanelContext && !isCompactLayout())
    useFindFocusStore.getState().requestTreeFocus()
})

/**
 * The ids are more than labels: key bindings refer to them, and the patterns in `listCommands.ts`
 * match them to hide commands on read-only hosts or while the panes are covered. A new or renamed
 * id must be checked against those patterns. Titles are kept as messages and turned into text
 * later by `commandText`, so loading this table doesn't fix their language.
 */
const BUILTIN_COMMANDS: (CommandRegistryEntry & { isOffered?: () => boolean })[] = [
  {
    id: 'palette.open',
    group: APP,
    title: msg('Open command palette'),
    showInPalette: false,
    run: openPalette,
  },
  {
    id: 'settings.open',
    group: APP,
    title: msg('Open settings'),
    run: () => usePanelStore.getState().openSettings(),
  },
  {
    id: 'changelog.open',
    group: APP,
    title: msg("What's new"),
    subtitle: msg('Read the release notes'),
    keywords: ['changelog', 'release notes', "what's new", 'updates'],
    // Hides the command while the service URLs contain no changelog, or an empty one.
    isOffered: () => Boolean(serviceUrls().changelog),
    run: () => useWhatsNewStore.getState().openWhatsNew(),
  },
  {
    id: 'find.open',
    group: APP,
    title: msg('Find'),
    subtitle: msg('Search in the focused view'),
    keywords: ['find', 'search', 'filter'],
    run: (_args, { target }) => openFindForFocus(target),
  },
  {
    id: 'sidebar.toggle',
    group: APP,
    title: msg('Toggle sidebar'),
    subtitle: msg('Show or hide the list of threads'),
    run: toggleSidebar,
  },
  {
    id: 'project.add',
    group: PROJECT,
    title: msg('Add project'),
    subtitle: msg('Choose an existing folder'),
    // The wrapper keeps the arguments of `run` from being passed on to the function.
    run: () => addExistingProjectFolder(),
  },
  {
    id: 'project.settings.open',
    group: PROJECT,
    title: msg('Open project settings'),
    when: 'hasProject',
    run: withProject(({ id }) => usePanelStore.getState().openProjectSettings(id)),
  },
  {
    id: 'thread.new',
    group: THREAD,
    title: msg('New thread'),
    inPanes: true,
    // Has no `when` clause, because it also works without a project: `openNewThreadDraft` then
    // receives undefined. The target is read before `uncoverPanes`, so nothing that this call
    // changes can affect which project is chosen.
    run: () => {
      const { project } = resolveCommandTarget()
      uncoverPanes()
      openNewThreadDraft(project && draftProjectBeside(project)?.id)
    },
  },
  {
    id: 'thread.new.panel',
    group: THREAD,
    title: msg('New thread side by side'),
    subtitle: msg('Start it in its own pane'),
    when: 'hasProject',
    inPanes: true,
    run: withProject((project) => {
      // The check comes before `uncoverPanes`, so if there is no project to draft in, the command
      // ends without changing the layout.
      const beside = draftProjectBeside(project)
      if (!beside) return
      uncoverPanes()
      openNewThreadDraftSideBySide(beside.id)
    }),
  },
  {
    id: 'thread.search.open',
    group: APP,
    title: msg('Search threads'),
    showInPalette: false,
    showInShortcuts: false,
    run: openPalette,
  },
  {
    id: 'thread.archive',
    group: THREAD,
    title: msg('Archive thread'),
    subtitle: msg('Remove the current thread from the list'),
    when: 'hasThread',
    run: withThreadInFocus(({ id }) => archiveThreadCommand(id)),
  },
  {
    id: 'thread.star',
    group: THREAD,
    title: msg('Toggle star'),
    subtitle: msg('Star the current thread, or the model of a draft'),
    keywords: ['star', 'unstar', 'favorite', 'favourite', 'pin'],
    when: 'hasThread || draftView',
    // Can't use `withThreadInFocus`, which does nothing without a thread, because the `when`
    // clause also admits drafts. The function gets the raw target and decides itself what to star.
    run: (_args, { target }) => toggleStarOrFavorite(target),
  },
  {
    id: 'thread.rename',
    group: THREAD,
    title: msg('Rename thread'),
    subtitle: msg('Edit its title in the sidebar'),
    when: 'hasThread',
    run: withThreadInFocus(({ id }) => {
      // The title is edited in the sidebar, so the sidebar is expanded first. Otherwise the thread
      // could be put into editing where the user can't see it.
      expandSidebar()
      useSidebarUiStore.getState().setEditingThreadId(id)
    }),
  },
  {
    id: 'thread.next',
    group: THREAD,
    title: msg('Next thread'),
    subtitle: msg('In this project'),
    when: NAVIGATION,
    inPanes: true,
    run: withThread((thread) => cycleProjectThread(thread, 'next')),
  },
  {
    id: 'thread.previous',
    group: THREAD,
    title: msg('Previous thread'),
    subtitle: msg('In this project'),
    when: NAVIGATION,
    inPanes: true,
    run: withThread((thread) => cycleProjectThread(thread, 'previous')),
  },
  {
    id: 'thread.nextInWorkspace',
    group: THREAD,
    title: msg('Next thread in workspace'),
    subtitle: msg('In the order of the sidebar'),
    when: NAVIGATION,
    inPanes: true,
    run: withThread((thread) => cycleThread(thread, 'next')),
  },
  {
    id: 'thread.previousInWorkspace',
    group: THREAD,
    title: msg('Previous thread in workspace'),
    subtitle: msg('In the order of the sidebar'),
    when: NAVIGATION,
    inPanes: true,
    run: withThread((thread) => cycleThread(thread, 'previous')),
  },
  {
    id: 'thread.recent.next',
    group: THREAD,
    title: msg('Next recent thread'),
    subtitle: msg('In the order you last viewed them'),
    when: NAVIGATION,
    inPanes: true,
    // Isn't wrapped in `withThread` like the four commands above, so `cycleRecentThread` has to
    // find its own starting point. It takes a signed step instead of 'next' or 'previous'.
    run: () => cycleRecentThread(1),
  },
  {
    id: 'thread.recent.previous',
    group: THREAD,
    title: msg('Previous recent thread'),
    subtitle: msg('In the order you last viewed them'),
    when: NAVIGATION,
    inPanes: true,
    run: () => cycleRecentThread(-1),
  },
  {
    id: 'terminal.toggle',
    group: TERMINAL,
    title: msg('Toggle terminal'),
    when: 'hasProject',
    inPanes: true,
    run: withProject(({ id }, { worktreePath }) =>
      openProjectTerminal(id, worktreePath, { toggleCloseIfActive: true }),
    ),
  },
  {
    id: 'terminal.command.run',
    group: TERMINAL,
    title: msg('Run a command in the terminal'),
    when: 'hasProject',
    showInPalette: false,
    run: runTerminalCommand,
  },
  {
    id: 'files.open',
    group: PROJECT,
    title: msg('Open files'),
    when: 'hasProject',
    inPanes: true,
    run: toggleFiles,
  },
  {
    id: 'files.toggle',
    group: PROJECT,
    title: msg('Toggle files'),
    subtitle: msg("Show or hide the project's files"),
    when: 'hasProject',
    inPanes: true,
    run: toggleFiles,
  },
  {
    id: 'git.open',
    group: PROJECT,
    title: msg('Review changes'),
    when: 'hasProject',
    inPanes: true,
    run: withProject(({ id }, { worktreePath, thread }) => {
      // The thread is optional here: with only a project open, the review gets undefined as its
      // thread id.
      openGitReview(id, worktreePath, thread?.id)
      // Remembers the element focused at this moment and then looks for the panel every 50 ms, for
      // about 30 seconds at most. It has to be called right after opening the panel, because a
      // focus that moves later is taken as the user's choice and ends the search.
      focusOpenedPanel()
    }),
  },
  {
    id: 'pane.close',
    group: THREAD,
    title: msg('Close the focused pane'),
    when: 'threadView',
    run: closeFocusedPane,
  },
  { id: 'editor.save', group: EDITOR, title: msg('Save file'), when: 'editorOpen', run: saveOpenFile },
  {
    id: TOGGLE_MARKDOWN_PREVIEW_COMMAND,
    group: EDITOR,
    title: msg('Toggle Markdown preview'),
    subtitle: msg('Switch between source and preview'),
    keywords: ['markdown', 'preview'],
    when: MARKDOWN_PREVIEW_WHEN,
    // The store is read when the command runs, so the command acts on the current editor state and
    // not on the state at load time.
    run: () => useFileEditorStore.getState().toggleMarkdownPreview(),
  },
  {
    id: 'editor.close',
    group: EDITOR,
    title: msg('Close file'),
    when: 'editorOpen',
    keys: ['Mod+W'],
    run: closeActiveEditorTab,
  },
  {
    id: 'editor.open',
    group: EDITOR,
    title: msg('Open editor'),
    when: 'hasProject',
    run: withProject((project, { worktreePath }, args) => openEditorFromArgs(project, worktreePath, args)),
  },
  {
    id: 'tab.next',
    group: APP,
    title: msg('Next tab'),
    subtitle: msg('In the editor or the terminal'),
    when: TAB_FOCUS,
    // `TAB_FOCUS` admits both the editor and the terminal, so the target is needed to tell whose
    // tabs to cycle.
    run: (_args, { target }) => cycleTabsInFocus('next', target),
  },
  {
    id: 'tab.previous',
    group: APP,
    title: msg('Previous tab'),
    subtitle: msg('In the editor or the terminal'),
    when: TAB_FOCUS,
    run: (_args, { target }) => cycleTabsInFocus('previous', target),
  },
  {
    id: 'browser.focus-address-bar',
    group: BROWSER,
    title: msg('Go to the address bar'),
    subtitle: msg('Type an address or a search'),
    when: 'browserFocus',
    // The target tells which browser view the user was in before the palette opened.
    run: (_args, { target }) => focusBrowserAddressBar(target),
  },
  {
    id: 'browser.toggle',
    group: BROWSER,
    title: msg('Toggle browser'),
    subtitle: msg('Show or hide the built-in browser'),
    // Availability depends on the state of the remote servers, so the command can appear or
    // disappear between two listings.
    isOffered: () => selectBrowserPanelAvailable(useRemoteServersStore.getState()),
    inPanes: true,
    // The store is read again after the toggle. The address bar is therefore only asked to take
    // the focus when the toggle has opened the panel, not when it has closed it, and not in a
    // compact layout.
    run: () => {
      toggleBrowserPanel()
      if (usePanelStore.getState().browserPanelOpen && !isCompactLayout()) requestAddressFocus()
    },
  },
  {
    id: 'browser.tab.new',
    group: BROWSER,
    title: msg('New browser tab'),
    subtitle: msg('In the built-in browser'),
    when: 'browserFocus',
    // Covers two cases with one check: a window without a bridge, and a bridge that lacks this
    // method.
    isOffered: () => readBridge()?.browserCreateTab !== undefined,
    run: () => openNewBrowserTab(),
  },
]
