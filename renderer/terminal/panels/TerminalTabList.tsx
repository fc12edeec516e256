import { Columns2, LoaderCircle, Play, Plus, X } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ContextMenuTrigger } from '../../frame/controls/menu/ContextMenuTrigger.tsx'
import { t } from '../../frame/text/t.ts'
import { useShellTabStore } from '../shell/useShellTabStore.ts'
import type { PanelTab } from './TerminalPaneStack.tsx'

export type TerminalTabListProps = {
  /** The tabs of the folder that the panel shows. */
  projectTabs: readonly PanelTab[]
  activeTab: PanelTab | undefined
  onSelect: (tabId: string) => void
  onAdd: () => void
  onCloseTab: (tab: PanelTab) => void
  /** Undefined if tabs can't be split. */
  onToggleSplit?: (tab: PanelTab) => void
}

/** Lists the terminal tabs. Only the vertical list also shows the second shells of split tabs. */
export function TerminalTabList({
  isVertical = false,
  ...list
}: TerminalTabListProps & { isVertical?: boolean }) {
  const { projectTabs, onToggleSplit } = list
  return (
    <div
      role="group"
      aria-label={t('Terminal tabs')}
      className={`flex gap-0.5 p-1 ${isVertical ? 'min-h-0 flex-col overflow-y-auto' : 'shrink-0 items-center overflow-x-auto'}`}
    >
      {projectTabs.map((tab) => {
        if (!isVertical) return <TabRow key={tab.id} list={list} tab={tab} className="w-30" />
        const rows = <TabRow list={list} tab={tab} />
        if (!onToggleSplit || tab.mainExited) return <div key={tab.id}>{rows}</div>
        const [id, label] = tab.splitId
          ? ['close-split', t('Close the split')]
          : ['split-terminal', t('Split the terminal')]
        return (
          <ContextMenuTrigger
            key={tab.id}
            items={[{ id, label, icon: <Columns2 /> }]}
            onAction={() => onToggleSplit(tab)}
          >
            <div className="flex flex-col gap-0.5">
              {rows}
              {tab.splitId && <TabRow isSplit list={list} tab={tab} />}
            </div>
          </ContextMenuTrigger>
        )
      })}
      <IconButton label={t('New terminal')} onPress={list.onAdd}>
        <Plus className="size-4" />
      </IconButton>
    </div>
  )
}

type RowProps = { list: TerminalTabListProps; tab: PanelTab; isSplit?: boolean; className?: string }

function TabRow({ list, tab, isSplit = false, className = '' }: RowProps) {
  const isRunning = useShellTabStore(({ runningTabs }) => runningTabs[tab.id])
  const isSelected = tab.id === list.activeTab?.id
  const isAction = tab.runActionId !== undefined && !isSplit
  const title = isSplit || tab.mainExited ? (tab.splitTitle ?? tab.title) : tab.title
  const actionName = isRunning ? t('{title}, running', { title }) : t('{title}, not running', { title })
  const close = () => (isSplit ? list.onToggleSplit?.(tab) : list.onCloseTab(tab))
  // The close button can't be reached with the Tab key, so Delete closes the tab.
  const handleKeyDown = ({ key }: KeyboardEvent) => key === 'Delete' && close()
  const icon = 'size-3.5 shrink-0 text-muted'
  return (
    <div
      className={`group flex h-row shrink-0 items-center rounded-md pe-0.5 ${isSelected ? 'bg-row-active' : 'text-muted hover:bg-row-hover'} ${className}`}
    >
      <button
        type="button"
        aria-label={isAction ? actionName : undefined}
        aria-current={isSelected && !isSplit}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md ps-2 text-sm"
        onClick={() => list.onSelect(tab.id)}
        onKeyDown={handleKeyDown}
      >
        {isSplit && <Columns2 className={icon} />}
        {isAction &&
          (isRunning ? (
            <LoaderCircle className={`${icon} motion-safe:animate-spin`} />
          ) : (
            <Play className={icon} />
          ))}
        <span className="truncate">{title}</span>
      </button>
      <IconButton
        size="sm"
        excludeFromTabOrder
        tooltip={false}
        label={t('Close {title}', { title })}
        className="opacity-0 group-hover:opacity-100 pointer-coarse:opacity-100"
        onPress={close}
      >
        <X className="size-3.5" />
      </IconButton>
    </div>
  )
}
