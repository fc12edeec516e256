/*
 * Connects the store of shell tabs that have no project to the shared terminal layouts. Both
 * layouts get the same `layout` object, whose callbacks change that store or start and end shells,
 * and the position setting picks the layout. There are no folders to tell apart here, so `tabs`
 * and `projectTabs` are the same list.
 */
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { t } from '../frame/text/t.ts'
import { showFailure } from '../frame/toast/showFailure.ts'
import {
  type TerminalLayoutProps,
  TerminalSidebarLayout,
  TerminalTabBarLayout,
} from './panels/terminalLayouts.tsx'
import { mayEndShells } from './shell/mayEndShells.ts'
import { useHomeShellTabsStore } from './shell/useHomeShellTabsStore.ts'
import { useShellTabStore } from './shell/useShellTabStore.ts'
import { closeHomeShellTab } from '../threads/actions/terminals/shellEvents.ts'

/** The panel for terminals that belong to no project. They start in the user's home folder. */
export function GlobalTerminalPanel({ visible }: { visible: boolean }) {
  const position = useSharedSettingsStore((settings) => settings.terminalPosition)
  // The project panel reads this store too, so `isOpen` alone isn't enough to tell that these
  // terminals are the ones on show.
  const isOpen = useShellTabStore((state) => state.isOpen && state.source === 'global')
  const { tabs, activeTabId, ...home } = useHomeShellTabsStore()
  const label = t('Terminals')
  const layout: TerminalLayoutProps = {
    tabs,
    projectTabs: tabs,
    visible: visible && isOpen,
    activeTab: tabs.find(({ id }) => id === activeTabId),
    activeScopeLabel: label,
    onSelect: home.setActiveTab,
    onAdd: home.addTab,
    // Only a tab closed by the user needs the question. A shell that has exited goes straight to
    // `closeHomeShellTab`.
    onCloseTab: ({ id }) => void mayEndShells([id]).then((isWanted) => isWanted && closeHomeShellTab(id)),
    onTitleChange: home.updateTabTitle,
    onTerminalResize: (shellId, size) => void home.ensureStarted(shellId, size).catch(showFailure),
    onTerminalExited: closeHomeShellTab,
  }
  return (
    <section aria-label={label} data-global-terminal={activeTabId ?? undefined} className="size-full">
      {position === 'bottom' ? (
        <TerminalSidebarLayout {...layout} />
      ) : (
        <TerminalTabBarLayout {...layout} hideHeader />
      )}
    </section>
  )
}
