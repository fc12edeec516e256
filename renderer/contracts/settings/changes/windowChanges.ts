import { withMembership } from '../collections.ts'
import {
  normalizePrivacy,
  type MemorySettings,
  type NotificationStatuses,
  type PrivacySettings,
} from '../settingsGroups.ts'
import type { SharedSettings } from '../sharedSettings.ts'
import type { SidebarShortcutId } from '../sidebarShortcuts.ts'

type Change = Partial<SharedSettings>

const MAX_DISMISSED_PROMOTIONS = 32

export const windowChanges = {
  removeCustomTheme: (settings: SharedSettings, id: string): Change => ({
    customThemes: settings.customThemes.filter((theme) => theme.id !== id),
  }),
  /** Sets the tint of the sidebar. Null selects the platform's default tint. */
  setSidebarGlassTint: (
    settings: SharedSettings,
    appearance: 'light' | 'dark',
    percent: number | null,
  ): Change => ({ sidebarGlassTint: { ...settings.sidebarGlassTint, [appearance]: percent } }),

  removeWorkspace: (settings: SharedSettings, id: string): Change => ({
    workspaces: settings.workspaces.filter((workspace) => workspace.id !== id),
  }),
  /** `environment` is "native" or a WSL distribution. */
  setLastUsedProjectDir: (settings: SharedSettings, environment: string, folder: string): Change => ({
    lastUsedProjectDirs: { ...settings.lastUsedProjectDirs, [environment]: folder },
  }),

  setSidebarShortcutVisible: (settings: SharedSettings, id: SidebarShortcutId, visible: boolean): Change => ({
    ...(visible && { sidebarShortcutOrder: withMembership(settings.sidebarShortcutOrder, id, true) }),
    sidebarHiddenShortcuts: withMembership(settings.sidebarHiddenShortcuts, id, !visible),
  }),
  dismissHookInstallProposal: (settings: SharedSettings, proposal: string): Change => ({
    dismissedHookInstallProposals: { ...settings.dismissedHookInstallProposals, [proposal]: true },
  }),
  /**
   * Hides a promotion (a request to the user, such as starring the repository) for good. The list of hidden
   * promotions has a maximum length, so the oldest ones are dropped from it.
   */
  dismissPromotion: (settings: SharedSettings, id: string): Change => ({
    dismissedPromotions: withMembership(settings.dismissedPromotions, id, true).slice(
      -MAX_DISMISSED_PROMOTIONS,
    ),
  }),

  setNotificationStatuses: (settings: SharedSettings, statuses: Partial<NotificationStatuses>): Change => ({
    notificationStatuses: { ...settings.notificationStatuses, ...statuses },
  }),
  setMemorySettings: (settings: SharedSettings, memory: Partial<MemorySettings>): Change => ({
    memory: { ...settings.memory, ...memory },
  }),
  /** Stores which data the user agrees to share, and that the user has decided about this. */
  decidePrivacyConsent: (
    _settings: SharedSettings,
    answer: Omit<PrivacySettings, 'consentDecided'>,
  ): Change => ({ privacy: normalizePrivacy({ ...answer, consentDecided: true }) }),
}
