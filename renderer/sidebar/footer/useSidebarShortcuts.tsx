/*
 * Collects the shortcuts for the pull requests, CI runs, schedules and the listed settings
 * sections, and marks each as active and visible or not. The user's order and hidden shortcuts
 * come from the shared settings, and the active one from the panel and app stores. Hidden
 * shortcuts are returned too, so a caller that wants only the visible ones has to filter.
 */
import { CalendarClock, GitPullRequest, Workflow } from 'lucide-react'
import { startTransition } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import type { SidebarShortcutId } from '../../contracts/settings/sidebarShortcuts.ts'
import { t } from '../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useSettingsSectionList } from '../../settings/sectionList.tsx'
import { isSettingsSectionListed } from '../../settings/sections.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isPullRequestsOverlayOpen } from '../../state/panels/overlays.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectActiveProjectId } from '../../state/selectors/panes.ts'
import type { FooterItem } from './footerItems.tsx'

export type SidebarShortcut = FooterItem & { id: SidebarShortcutId; isVisible: boolean }

/**
 * Returns all shortcuts that this window offers for the sidebar's footer: first those that the user has
 * placed, in the user's order, then the others.
 */
export function useSidebarShortcuts(): SidebarShortcut[] {
  const order = useSharedSettingsStore((settings) => settings.sidebarShortcutOrder)
  const hidden = useSharedSettingsStore((settings) => settings.sidebarHiddenShortcuts)
  const sections = useSettingsSectionList().filter(({ id }) =>
    isSettingsSectionListed(id, isRemoteHttpWebsocketTransport()),
  )
  const showsSchedules = useAppStore(({ view }) => view.kind === 'schedules')
  // The order of the checks is a precedence: settings, pull requests, CI runs, then schedules. An
  // overlay above the schedules view therefore makes only its own shortcut active. `false` matches
  // no shortcut.
  const activeId = usePanelStore((panels) => {
    if (panels.settingsOpen) return `settings:${panels.activeSettingsSection}`
    if (isPullRequestsOverlayOpen(panels)) return 'pullRequests'
    return panels.githubActionsContext ? 'githubActions' : showsSchedules && 'schedules'
  })
  // Keeps the getter, not the state, so that the handlers read the state at the time of the press.
  const app = useAppStore.getState
  const offered: Omit<SidebarShortcut, 'isActive' | 'isVisible'>[] = [
    {
      id: 'pullRequests',
      icon: <GitPullRequest />,
      label: t('Pull requests'),
      onPress: usePanelStore.getState().openPullRequestsOverlay,
    },
    {
      id: 'githubActions',
      icon: <Workflow />,
      label: t('CI runs'),
      // The project is looked up on press. Without an active one, `null` becomes `undefined`.
      onPress: () =>
        startTransition(() => app().openGitHubActions(selectActiveProjectId(app()) ?? undefined)),
    },
    {
      id: 'schedules',
      icon: <CalendarClock />,
      label: t('Schedules'),
      onPress: () => startTransition(app().openSchedules),
    },
    ...sections.map(({ id, icon, label }) => ({
      id: `settings:${id}` as const,
      icon,
      label,
      onPress: () => usePanelStore.getState().openSettingsSection(id),
    })),
  ]
  // A `Set` keeps the first occurrence, so placed ids come first and aren't repeated. If the order
  // is `schedules` and an id that isn't offered, the result starts with `schedules`,
  // `pullRequests`, `githubActions`, and the unknown id finds no match and vanishes. A shortcut is
  // visible only if it is placed and not hidden, so a hidden one keeps its position.
  return [...new Set([...order, ...offered.map(({ id }) => id)])]
    .flatMap((id) => offered.filter((shortcut) => shortcut.id === id))
    .map((shortcut) => ({
      ...shortcut,
      isActive: shortcut.id === activeId,
      isVisible: order.includes(shortcut.id) && !hidden.includes(shortcut.id),
    }))
}
