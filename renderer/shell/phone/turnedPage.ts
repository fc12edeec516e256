import type { MobileUtilityPage } from '../../state/panels/panelState.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'
import type { MobilePageHistoryState } from './pageState.ts'
import { applyMobilePageState, buildMobilePageState } from './phoneScreen.ts'

type WideForm = {
  open?: (page: MobilePageHistoryState) => void
  /**
   * Whether the page's content is still open in the wide window. If the user has closed it there, the phone's
   * page isn't restored.
   */
  isOpen: () => boolean
}

const panels = () => usePanelStore.getState()

/** What replaces each phone page in a wide window. */
const WIDE_FORMS: Partial<Record<MobileUtilityPage, WideForm>> = {
  // A wide window opens its git review because the phone's page has already set `gitReviewContext`. So no
  // `open` function is needed.
  workspace: { isOpen: () => panels().gitReviewContext !== null },
  terminal: { isOpen: () => useShellTabStore.getState().isOpen },
  settings: {
    open: ({ settingsSection }) =>
      settingsSection ? panels().openSettingsSection(settingsSection) : panels().openSettings(),
    isOpen: () => panels().settingsOpen,
  },
  profile: {
    open: () => panels().openSettingsSection('profile'),
    isOpen: () => panels().settingsOpen,
  },
  projectSettings: {
    open: ({ projectSettingsId: id, projectSettingsSection: section }) =>
      id && panels().openProjectSettings(id, section),
    isOpen: () => panels().projectSettingsId !== null,
  },
  githubActions: {
    open: ({ githubActionsContext: context }) => panels().setGitHubActionsContext(context ?? {}),
    isOpen: () => panels().githubActionsContext !== null,
  },
  pullRequests: {
    open: () => panels().openPullRequestsOverlay(),
    isOpen: () => panels().pullRequestsOverlayOpen,
  },
  schedules: {
    open: () => useAppStore.getState().openSchedules(),
    isOpen: () => useAppStore.getState().view.kind === 'schedules',
  },
  subagent: {
    open({ subagentContext: context }) {
      if (!context) return
      panels().setSubAgentPanelContext({ ...context, projectLocation: null })
      panels().setRightPanelTab('subagent')
    },
    isOpen: () => panels().subAgentPanelOpen,
  },
  usage: { open: () => panels().openUsagePanel(), isOpen: () => panels().usagePanelOpen },
  notes: { open: () => panels().openNotesPanel(), isOpen: () => panels().notesPanelOpen },
  ports: { open: () => panels().openPortsPanel(), isOpen: () => panels().portsPanelOpen },
  browser: { open: () => panels().openBrowserPanel(), isOpen: () => panels().browserPanelOpen },
  // Only phones have the page that manages a host's projects, so the user can't have closed it in a wide
  // window.
  projects: { isOpen: () => true },
}

let turned: { page: MobileUtilityPage; screen: MobilePageHistoryState } | undefined

/**
 * Call it when the window becomes wide, for example when a phone is turned. Opens the content of the phone's
 * page in the panel or overlay that a wide window has for it.
 */
export function widenPage(): void {
  const { mobileUtilityPage: page, closeMobileUtilityPage } = panels()
  if (!page) return
  const screen = buildMobilePageState()
  closeMobileUtilityPage()
  WIDE_FORMS[page]?.open?.(screen)
  turned = { page, screen }
}

/**
 * Call it when the window is narrow again. Restores the phone's page, unless the user has closed its content
 * in the wide window.
 */
export function narrowPage(): void {
  if (turned && WIDE_FORMS[turned.page]?.isOpen()) applyMobilePageState(turned.screen)
  turned = undefined
}
