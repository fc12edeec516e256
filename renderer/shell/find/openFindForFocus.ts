/*
 * Routes the find command to the search of one view. The scope is first derived from the focused
 * element and its ancestors, and if these don't decide it, from the overlays and the view that are
 * open. The scope then selects an opener, which calls a bridge or updates a store. Without a
 * scope, the command does nothing.
 */
import { useBrowserFindStore } from '../../browser/stores/useBrowserFindStore.ts'
import { useBrowserTabsStore } from '../../browser/tabs/useBrowserTabsStore.ts'
import { openEditorFind } from '../../files/editor/editorFindBridge.ts'
import { isInCodeEditor, isInTerminal, resolveFocusTarget } from '../commands/focusTargets.ts'
import { useGitFindStore } from '../../git/find/useGitFindStore.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { openTerminalFind } from '../../terminal/surface/terminalFindBridge.ts'
import { resolveCommandTarget } from '../commands/resolveCommandTarget.ts'
import { usePaletteStore } from '../palette/usePaletteStore.ts'
import { useChatFindStore } from './useChatFindStore.ts'
import { useFindFocusStore } from './useFindFocusStore.ts'

export type FindScope = 'editor' | 'terminal' | 'git' | 'settings' | 'tree' | 'chat' | 'browser'

/**
 * Opens the search of the view that has the focus, such as a conversation, file or terminal. All share this
 * one command.
 */
export function openFindForFocus(target?: Element | null): void {
  const scope = resolveFindScope(target)
  if (scope) OPENERS[scope]()
}

/**
 * The type demands an entry for each scope, so a new scope doesn't compile until it has an opener.
 */
const OPENERS: Record<FindScope, () => unknown> = {
  browser: findInBrowser,
  editor: openEditorFind,
  terminal: openTerminalFind,
  git: () => useGitFindStore.getState().open(),
  settings: () => useFindFocusStore.getState().requestSettingsFocus(),
  tree: () => useFindFocusStore.getState().requestTreeFocus(),
  chat() {
    const { thread } = resolveCommandTarget()
    if (thread) useChatFindStore.getState().open(thread.id)
  },
}

function findInBrowser(): void {
  const { tabs, activeTabId } = useBrowserTabsStore.getState()
  const tab = tabs.find(({ tabId }) => tabId === activeTabId)
  // Internal pages have no find here, nor do clients that lack native browser contents. The
  // command then has no effect.
  if (tab && !tab.internalPage && hasClientCapability('nativeBrowserWebContents')) {
    useBrowserFindStore.getState().open(tab.tabId)
  }
}

/**
 * The scopes that an element can claim by attribute. Other values of the attribute are ignored,
 * and the search for a scope goes on.
 */
const MARKED_SCOPES = ['git', 'settings', 'tree', 'chat'] as const

export function resolveFindScope(target?: Element | null): FindScope | null {
  const element = resolveFocusTarget(target)
  // Editors and terminals come before the marks, so that one inside a marked area opens its own
  // search rather than that of the area.
  if (isInCodeEditor(element)) return 'editor'
  if (isInTerminal(element)) return 'terminal'
  const mark = element?.closest('[data-quorvane-find-scope]')?.getAttribute('data-quorvane-find-scope')
  const marked = MARKED_SCOPES.find((scope) => scope === mark)
  if (marked) return marked
  if (element?.closest('[data-quorvane-browser]')) return 'browser'

  // From here on the focus has not decided the scope, so the open surfaces do.
  const panels = usePanelStore.getState()
  const hasDialog =
    panels.createProjectModalOpen || panels.cloneProjectModalOpen || panels.remoteFolderPickerConnectionKey
  // An open dialog or palette blocks the fallback, which would otherwise open a search in a view
  // behind it.
  if (hasDialog || usePaletteStore.getState().isOpen) return null
  // The order sets which surface wins when several are open. With settings open over a
  // conversation, the result is 'settings', although the view's kind is still 'thread'.
  if (panels.settingsOpen || panels.projectSettingsId) return 'settings'
  if (panels.gitOverlayOpen || panels.pullRequestsOverlayOpen || panels.prReviewContext) return 'git'
  if (useFileEditorStore.getState().overlayMode) return 'tree'
  return useAppStore.getState().view.kind === 'thread' ? 'chat' : null
}
