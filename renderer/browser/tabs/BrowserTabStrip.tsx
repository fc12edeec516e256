/*
 * Renders the browser's tabs and group chips as one toolbar that ends with a button for a new tab.
 * The tabs store supplies tabs and groups, which tabStripRows turns into rows that are each a chip
 * or a tab. The pending actions mark tabs as busy, and the app store supplies thread titles for
 * the chips. User actions go out as commands or host calls, and the strip is redrawn when the
 * stores change. Only the dragged tab and the open menu are local state.
 */
import { Plus, X } from 'lucide-react'
import { type DragEvent, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { BrowserTab, BrowserTabGroup } from '../../contracts/records/hosts/browser.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import type { MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../frame/text/t.ts'
import { usePendingActionsStore } from '../../remote/keyedActions.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { activateBrowserTab, closeBrowserTab, closeKey, CREATE_TAB, navigationKey } from '../commands.ts'
import { BrowserTabGroupChip } from './BrowserTabGroupChip.tsx'
import { BrowserTabGroupMenu } from './BrowserTabGroupMenu.tsx'
import { BrowserTabIcon } from './BrowserTabIcon.tsx'
import { browserGroupColor } from './groupColors.ts'
import { tabStripRows } from './tabStripRows.ts'
import { browserActionOwnerKey, useBrowserTabsStore } from './useBrowserTabsStore.ts'

type Props = { variant?: 'row' | 'header'; onCreateTab: () => void }

const CONTROLS = 'quorvane-overlay-header__controls'

export function BrowserTabStrip({ variant = 'row', onCreateTab }: Props) {
  const tabs = useBrowserTabsStore((state) => state.tabs)
  const groups = useBrowserTabsStore((state) => state.groups)
  const activeTabId = useBrowserTabsStore((state) => state.activeTabId)
  const attentionTabId = useBrowserTabsStore((state) => state.attentionTabId)
  const titles = useThreadTitles(groups)
  const pending = usePendingTabs(tabs)
  // Besides dimming the tab, this tells onDragOver that the drag began in this strip.
  const [draggedId, setDraggedId] = useState<string>()
  // The group stored here is a snapshot from the right-click, so only its id is used later.
  const [menu, setMenu] = useState<{ group: BrowserTabGroup; position: MenuPosition }>()
  // Must stay below the hooks, because React needs the same hooks to run on each render, whether
  // or not there are tabs.
  if (tabs.length === 0) return null

  const drop = (event: DragEvent<HTMLElement>, targetTabId: string) => {
    event.preventDefault()
    // The state is the fallback if the drag carries no text.
    const tabId = event.dataTransfer.getData('text/plain') || draggedId
    setDraggedId(undefined)
    if (!tabId || tabId === targetTabId) return
    const { left, width } = event.currentTarget.getBoundingClientRect()
    // The half of the target under the pointer decides the side. For a tab that starts at 100 and
    // is 160 wide, the middle is 180: a drop at 181 goes after it, and a drop at 180 goes before
    // it.
    const position = event.clientX > left + width / 2 ? 'after' : 'before'
    // The tabs aren't reordered here. They keep their order until the store receives a new list,
    // so a failed move needs no undo.
    ignoreFailure(callHost('browserMoveTab', { tabId, targetTabId, position }))
  }

  // Looks the group up again, so that an open menu shows its current name, color and collapsed
  // state. If the group no longer exists, the menu disappears.
  const openMenu = menu && groups.find(({ id }) => id === menu.group.id)
  return (
    <div
      role="toolbar"
      aria-label={t('Tabs')}
      className={
        variant === 'header'
          ? 'flex h-full min-w-0 flex-1 items-center overflow-x-auto px-2'
          : 'quorvane-browser-tab-strip flex h-9 shrink-0 items-center overflow-x-auto border-b border-border px-2'
      }
    >
      {tabStripRows(tabs, groups).map((row) =>
        row.kind === 'group' ? (
          <BrowserTabGroupChip
            key={row.group.id}
            group={row.group}
            displayTitle={(row.group.threadId && titles[row.group.threadId]) || row.group.title}
            count={row.count}
            onContextMenu={(position) => setMenu({ group: row.group, position })}
          />
        ) : (
          <Tab
            key={row.tab.tabId}
            tab={row.tab}
            group={row.group}
            isActive={row.tab.tabId === activeTabId}
            wantsAttention={row.tab.tabId === attentionTabId}
            isBusy={pending.navigating.includes(row.tab.tabId) || pending.closing.includes(row.tab.tabId)}
            isClosing={pending.closing.includes(row.tab.tabId)}
            isDragged={row.tab.tabId === draggedId}
            draggable
            onDragStart={(event) => {
              setDraggedId(row.tab.tabId)
              event.dataTransfer.effectAllowed = 'move'
              event.dataTransfer.setData('text/plain', row.tab.tabId)
            }}
            onDragOver={(event) => {
              // Without preventDefault, the platform refuses the drop. This rejects a tab dropped
              // on itself, and also files or text dragged in from elsewhere, for which draggedId
              // is unset.
              if (!draggedId || draggedId === row.tab.tabId) return
              event.preventDefault()
              event.dataTransfer.dropEffect = 'move'
            }}
            onDrop={(event) => drop(event, row.tab.tabId)}
            onDragEnd={() => setDraggedId(undefined)}
          />
        ),
      )}
      <IconButton
        size="sm"
        label={t('New tab')}
        className={`ms-1 ${CONTROLS}`}
        isPending={pending.creating}
        onPress={onCreateTab}
      >
        <Plus aria-hidden />
      </IconButton>
      {openMenu && (
        <BrowserTabGroupMenu
          key={openMenu.id}
          group={openMenu}
          {...menu.position}
          onClose={() => setMenu(undefined)}
        />
      )}
    </div>
  )
}

type TabProps = {
  tab: BrowserTab
  /**
   * Undefined for a tab outside any group, which then gets fully rounded corners and no colored
   * line.
   */
  group: BrowserTabGroup | undefined
  isActive: boolean
  wantsAttention: boolean
  /**
   * True while the tab is navigating or closing, which shows the loading icon. Only isClosing
   * disables the close button, so a tab that is still navigating can be closed.
   */
  isBusy: boolean
  isClosing: boolean
  isDragged: boolean
} & Pick<React.ComponentProps<'div'>, 'draggable' | 'onDragStart' | 'onDragOver' | 'onDrop' | 'onDragEnd'>

function Tab({ tab, group, isActive, wantsAttention, isBusy, isClosing, isDragged, ...drag }: TabProps) {
  // A click on the active tab sends no command.
  const activate = () => !isActive && activateBrowserTab(tab.tabId)
  const label = browserTabLabel(tab)
  return (
    <div
      role="group"
      className={`quorvane-browser-tab group/tab relative flex h-7 w-40 min-w-12 items-center ${
        // A group's chip and tabs have no gap, so they look connected.
        group ? 'rounded-t-md' : 'rounded-md not-first:ms-1'
      } ${CONTROLS} ${
        isActive ? 'bg-default' : 'hover:bg-row-hover'
      } ${wantsAttention && !isActive ? 'ring-1 ring-warning' : ''} ${isDragged ? 'opacity-50' : ''}`}
      style={group && { boxShadow: `inset 0 -1px ${browserGroupColor(group.color)}99` }}
      {...drag}
    >
      <button
        type="button"
        title={tab.url}
        aria-pressed={isActive}
        className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md px-2 text-start outline-focus group-focus-within/tab:pe-6 group-hover/tab:pe-6 focus-visible:outline-2 pointer-coarse:pe-6"
        onClick={activate}
      >
        <BrowserTabIcon {...tab} loading={tab.loading || isBusy} />
        <span className="truncate">{label}</span>
      </button>
      <IconButton
        size="sm"
        label={t('Close tab')}
        className="quorvane-browser-tab-close absolute end-0.5 opacity-0 group-focus-within/tab:opacity-100 group-hover/tab:opacity-100 pointer-coarse:opacity-100 [--button:--spacing(5)]"
        isDisabled={isClosing}
        onPress={() => closeBrowserTab(tab.tabId)}
      >
        <X aria-hidden />
      </IconButton>
    </div>
  )
}

/**
 * An internal page is named by its kind, whatever its title. For other tabs, an empty title falls
 * back to the address, and an empty address to "New tab".
 */
export function browserTabLabel({ internalPage, title, url }: BrowserTab): string {
  if (internalPage) return internalPage === 'downloads' ? t('Downloads') : t('Passwords')
  return title || url || t('New tab')
}

/** Returns the titles of threads, which are used as the names of their tab groups. */
function useThreadTitles(groups: readonly BrowserTabGroup[]): Record<string, string | undefined> {
  // The selector builds a new object on each run, so useShallow compares the entries instead.
  // Otherwise, any change in the app store would look like new titles. A thread that isn't found
  // gives undefined, and the chip then uses the group's own title.
  return useAppStore(
    useShallow(({ threads }) =>
      Object.fromEntries(
        groups.flatMap(({ threadId }) =>
          threadId ? [[threadId, threads.find(({ id }) => id === threadId)?.title]] : [],
        ),
      ),
    ),
  )
}

/** Returns which of these tabs are currently loading or closing, and whether a new one is being created. */
function usePendingTabs(tabs: readonly BrowserTab[]) {
  const revision = useBrowserTabsStore((state) => state.ownerRevision)
  // Pending actions are looked up under the current owner revision, with the same key builders
  // that the commands module exports.
  const named = (key: string) => browserActionOwnerKey(key, revision)
  const creating = usePendingActionsStore(({ pending }) => named(CREATE_TAB) in pending)
  // useShallow is needed here because flatMap returns a new array each time. The boolean above can
  // be compared directly.
  const navigating = usePendingActionsStore(
    useShallow(({ pending }) =>
      tabs.flatMap(({ tabId }) => (named(navigationKey(tabId)) in pending ? [tabId] : [])),
    ),
  )
  const closing = usePendingActionsStore(
    useShallow(({ pending }) =>
      tabs.flatMap(({ tabId }) => (named(closeKey(tabId)) in pending ? [tabId] : [])),
    ),
  )
  return { creating, navigating, closing }
}
