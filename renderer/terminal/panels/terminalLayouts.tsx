import { PanelBottomClose, SquareTerminal } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { readStoredNumber, writeStoredNumber } from '../../contracts/settings/storedValues.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { PanelMachineChip } from '../../shell/chrome/PanelMachineChip.tsx'
import { arrowKeyStep, useResizeDrag } from '../../shell/chrome/useResizeDrag.ts'
import { useCoarseInput } from '../../runtime/values/viewport.ts'
import { useKeyboardOffset } from '../../shell/phone/useKeyboardOffset.ts'
import { useShellTabStore } from '../shell/useShellTabStore.ts'
import { TerminalAccessoryKeys } from './TerminalAccessoryKeys.tsx'
import { TerminalPaneStack, type TerminalPaneStackProps } from './TerminalPaneStack.tsx'
import { TerminalTabList, type TerminalTabListProps } from './TerminalTabList.tsx'

export type TerminalLayoutProps = TerminalPaneStackProps &
  TerminalTabListProps & { activeScopeLabel: string | undefined }

const WIDTH_KEY = 'quorvane-bottom-terminal-sidebar-width'
const WIDTHS = { min: 100, max: 360 }
const KEY_STEP = 24
const possibleWidth = (width: number) => Math.round(clamp(width, WIDTHS))

/** The layout for the bottom of the window, with the tabs beside the terminals. */
export function TerminalSidebarLayout(props: TerminalLayoutProps) {
  const [width, setWidth] = useState(() => possibleWidth(readStoredNumber(WIDTH_KEY, 140)))
  const startDrag = useResizeDrag()
  function commit(wanted: number) {
    setWidth(possibleWidth(wanted))
    writeStoredNumber(WIDTH_KEY, possibleWidth(wanted))
  }
  function handleKeyDown(event: KeyboardEvent) {
    const step = arrowKeyStep(event.key, 'x') * KEY_STEP
    const wanted = step === 0 ? { Home: WIDTHS.min, End: WIDTHS.max }[event.key] : width + step
    if (wanted === undefined) return
    event.preventDefault()
    commit(wanted)
  }
  return (
    <div className="flex size-full" data-keep-clear-of-toasts>
      <div className="flex shrink-0 flex-col" style={{ width }}>
        <ScopeHeader label={props.activeScopeLabel} />
        <TerminalTabList isVertical {...props} />
      </div>
      <div
        role="separator"
        tabIndex={0}
        className="quorvane-pane-divider"
        aria-label={t('Resize the list of terminals')}
        aria-orientation="vertical"
        aria-valuenow={width}
        aria-valuemin={WIDTHS.min}
        aria-valuemax={WIDTHS.max}
        onKeyDown={handleKeyDown}
        onPointerDown={(press) => {
          let dragged = width
          startDrag(press, {
            axis: 'x',
            onMove: (distance) => setWidth((dragged = possibleWidth(width + distance))),
            onEnd: () => commit(dragged),
          })
        }}
      />
      <PaneArea {...props} />
    </div>
  )
}

/** The layout for the side panel, with the tabs above the terminals. */
export function TerminalTabBarLayout({
  hideHeader,
  ...props
}: TerminalLayoutProps & { hideHeader?: boolean }) {
  return (
    <div className="flex size-full flex-col">
      {!hideHeader && <ScopeHeader label={props.activeScopeLabel} />}
      <TerminalTabList {...props} />
      <PaneArea {...props} />
    </div>
  )
}

/** The layout for a phone. The additional keys and the tabs are shown above the on-screen keyboard. */
export function MobileTerminalPage(props: TerminalLayoutProps) {
  const { liftOffset } = useKeyboardOffset()
  const terminalId = firstShell(props.activeTab)
  return (
    <div
      className="flex size-full flex-col"
      style={{ paddingBottom: `max(${liftOffset}px, env(safe-area-inset-bottom))` }}
    >
      <PaneArea mobile {...props} />
      {/* In landscape with an open keyboard, there is only space for one row. */}
      <div
        className="border-t border-border landscape:grid landscape:grid-cols-[fit-content(75%)_minmax(0,1fr)]"
        data-keep-clear-of-toasts
      >
        {terminalId && <TerminalAccessoryKeys terminalId={terminalId} />}
        <TerminalTabList {...props} />
      </div>
    </div>
  )
}

/** Returns a tab's first shell, or the second one of a split tab if the first has ended. */
const firstShell = (tab: TerminalLayoutProps['activeTab']) => (tab?.mainExited ? tab.splitId : tab?.id)

function PaneArea(props: TerminalLayoutProps) {
  const { activeTab } = props
  const isTablet = useCoarseInput() && !props.mobile
  const [usedShell, setUsedShell] = useState<string>()
  const takesKeys = usedShell && usedShell === activeTab?.splitId ? usedShell : firstShell(activeTab)
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <div
        className="relative min-h-0 flex-1"
        onFocus={({ target }) =>
          setUsedShell(target.closest<HTMLElement>('[data-terminal-id]')?.dataset.terminalId)
        }
      >
        <TerminalPaneStack {...props} />
        {!activeTab && (
          <div className="absolute inset-0 grid place-items-center">
            <button
              type="button"
              className="flex items-center gap-2 rounded-md border border-dashed border-border px-4 py-3 text-sm text-muted hover:bg-row-hover hover:text-foreground"
              onClick={props.onAdd}
            >
              <SquareTerminal className="size-4" />
              {t('Open a terminal')}
            </button>
          </div>
        )}
      </div>
      {isTablet && takesKeys && <TerminalAccessoryKeys key={takesKeys} terminalId={takesKeys} />}
    </div>
  )
}

function ScopeHeader({ label }: { label: string | undefined }) {
  if (!label) return null
  return (
    <>
      <div className="flex h-row shrink-0 items-center justify-between ps-3 pe-1.5 pt-1">
        <Tooltip content={label} placement="bottom" delay={300}>
          <span
            role="heading"
            aria-level={2}
            tabIndex={-1}
            className="truncate text-xs font-medium text-muted outline-none"
          >
            {label}
          </span>
        </Tooltip>
        <IconButton
          size="sm"
          label={t('Hide the terminals')}
          onPress={() => useShellTabStore.getState().closePanel()}
        >
          {/* Don't use a cross as the icon, because the heading would look like a tab that can be closed. */}
          <PanelBottomClose className="size-3.5" />
        </IconButton>
      </div>
      {/* Beside the label, there would be no room for either. */}
      <div className="flex shrink-0 px-3 pb-1 empty:hidden">
        <PanelMachineChip tab="terminal" size="full" />
      </div>
    </>
  )
}
