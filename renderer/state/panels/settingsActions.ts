/*
 * Each action hands `set` a partial state, or a function that derives one from the current state,
 * and `{}` leaves the state as it is. The layout is checked again on each call that depends on it,
 * so one action can set `settingsOpen` in a wide window and `mobileUtilityPage` on a phone. The
 * helpers at the end make that choice, so opening and the check for a repeated request agree on
 * where settings are shown.
 */
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import type { SetPanels } from './panelActions.ts'
import { closePhonePage, isSameContext, noProjectSettings, showPhonePage } from './panelRules.ts'
import type { MobileUtilityPage, PanelState, ThreadListLayout, ThreadSortMode } from './panelState.ts'

/**
 * Opens and closes settings, dialogs and phone pages. On a phone, settings are a page instead of an overlay.
 */
export type SettingsActions = {
  openSettings: () => void
  openSettingsSection: (section: string, anchor?: string | null, machineId?: string | null) => void
  clearSettingsSection: () => void
  setActiveSettingsSection: (section: string | null) => void
  closeSettings: () => void
  openProjectSettings: (projectId: string, section?: string) => void
  closeProjectSettings: () => void
  openCreateProjectModal: () => void
  closeCreateProjectModal: () => void
  openCloneProjectModal: () => void
  closeCloneProjectModal: () => void
  openRemoteFolderPicker: (connectionKey: string) => void
  closeRemoteFolderPicker: () => void
  setThreadSortMode: (mode: ThreadSortMode) => void
  setThreadListLayout: (layout: ThreadListLayout) => void
  openMobileUtilityPage: (page: MobileUtilityPage) => void
  closeMobileUtilityPage: () => void
}

export const createSettingsActions = (set: SetPanels): SettingsActions => ({
  openSettings: () =>
    set((state) => {
      // With settings already shown and no target, a repeated call keeps the active section. For
      // example, `models` stays active instead of going back to `general`.
      if (!state.settingsSection && !state.settingsAnchor && areSettingsShown(state)) return {}
      return { ...showSettings(state), ...noSettingsTarget, activeSettingsSection: 'general' }
    }),
  openSettingsSection: (section, anchor = null, machineId = null) =>
    set((state) => {
      const target = {
        settingsSection: section,
        settingsAnchor: anchor,
        settingsMachineId: machineId,
        settingsLevel: null,
      }
      // `closeSettings` keeps the target, so an equal target doesn't prove that settings are
      // visible. That is why `areSettingsShown` is checked as well.
      const isSame = isSameContext<PanelState>(state, { ...state, ...target }, [
        'settingsSection',
        'settingsAnchor',
        'settingsMachineId',
      ])
      if (isSame && areSettingsShown(state)) return {}
      return { ...showSettings(state), ...target, activeSettingsSection: section }
    }),
  clearSettingsSection: () => set(noSettingsTarget),
  setActiveSettingsSection: (activeSettingsSection) => set({ activeSettingsSection }),
  // Clears both forms whatever the layout is now, because the window may have changed its layout
  // since settings were opened.
  closeSettings: () => set((state) => ({ settingsOpen: false, ...leavePhonePage(state, 'settings') })),

  // Without a section, `null` replaces the section of an earlier call. Spreading `false` in a wide
  // layout adds no fields.
  openProjectSettings: (projectId, section) =>
    set((state) => ({
      ...(isCompactLayout() && showPhonePage(state, 'projectSettings')),
      projectSettingsId: projectId,
      projectSettingsSection: section ?? null,
    })),
  closeProjectSettings: () =>
    set((state) => ({ ...noProjectSettings, ...leavePhonePage(state, 'projectSettings') })),

  openCreateProjectModal: () => set({ createProjectModalOpen: true }),
  closeCreateProjectModal: () => set({ createProjectModalOpen: false }),
  openCloneProjectModal: () => set({ cloneProjectModalOpen: true }),
  closeCloneProjectModal: () => set({ cloneProjectModalOpen: false }),
  openRemoteFolderPicker: (connectionKey) => set({ remoteFolderPickerConnectionKey: connectionKey }),
  closeRemoteFolderPicker: () => set({ remoteFolderPickerConnectionKey: null }),
  setThreadSortMode: (threadSortMode) => set({ threadSortMode }),
  setThreadListLayout: (threadListLayout) => set({ threadListLayout }),

  // Only the `projectSettings` page needs the chosen project. Opening `usage`, for example, resets
  // `projectSettingsId`.
  openMobileUtilityPage: (page) =>
    set((state) => ({
      ...showPhonePage(state, page),
      ...(page !== 'projectSettings' && noProjectSettings),
    })),
  closeMobileUtilityPage: () => set(closePhonePage),
})

const noSettingsTarget = {
  settingsSection: null,
  settingsAnchor: null,
  settingsMachineId: null,
  settingsLevel: null,
} satisfies Partial<PanelState>

function areSettingsShown(state: PanelState): boolean {
  return isCompactLayout() ? state.mobileUtilityPage === 'settings' : state.settingsOpen
}

/**
 * On a phone, the overlay flag is turned off, so that the page and the overlay aren't both marked
 * as open.
 */
function showSettings(state: PanelState): Partial<PanelState> {
  return isCompactLayout()
    ? { settingsOpen: false, ...showPhonePage(state, 'settings') }
    : { settingsOpen: true }
}

/**
 * Leaves a different page alone: closing settings while `usage` is shown must not close `usage`.
 */
function leavePhonePage(state: PanelState, page: MobileUtilityPage): Partial<PanelState> {
  return state.mobileUtilityPage === page ? { mobileUtilityPage: null } : {}
}
