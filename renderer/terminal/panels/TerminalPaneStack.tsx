import { useEffect, useRef, useState } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import { whenUncovered } from '../../frame/controls/sheet/whenUncovered.ts'
import { t } from '../../frame/text/t.ts'
import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { SplitDivider } from '../../shell/chrome/SplitDivider.tsx'
import { isPageUntouched } from '../../shell/effects/returnLostFocus.ts'
import { useSplitPercent } from '../../shell/chrome/useSplitPercent.ts'
import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { projectsById } from '../../state/selectors/records.ts'
import { adoptShell } from '../shell/adoptShell.ts'
import { forgetShellStart } from '../shell/shellStartRecords.ts'
import type { ShellTab } from '../shell/shellTabs.ts'
import { useShellTabStore } from '../shell/useShellTabStore.ts'
import { useTerminalOutputStore } from '../shell/useTerminalOutputStore.ts'
import { TerminalSurface, type TerminalSurfaceHandle } from '../surface/TerminalSurface.tsx'

/** A terminal tab. Global ones have no project. */
export type PanelTab = Omit<ShellTab, 'projectId'> & { projectId?: string }

export type TerminalPaneStackProps = {
  /** All tabs whose terminals stay mounted, including those of other projects. */
  tabs: readonly PanelTab[]
  activeTab: PanelTab | undefined
  visible: boolean
  /** Whether to show only one shell of a split tab, as on a phone. */
  mobile?: boolean
  onTitleChange: (shellId: string, title: string) => void
  onTerminalResize: (shellId: string, size: TerminalSize) => void
  onTerminalExited: (shellId: string) => void
}

/**
 * Renders the terminals of all tabs on top of each other. The element tree is the same with and without a
 * split, so that splitting never remounts a terminal.
 */
export function TerminalPaneStack(props: TerminalPaneStackProps) {
  const { tabs, activeTab, mobile } = props
  const containerRef = useRef<HTMLDivElement>(null)
  const paneRef = useRef<HTMLDivElement>(null)
  const split = useSplitPercent({
    storageKey: 'quorvane-split-percent',
    orientation: 'row',
    containerRef,
    paneRef,
  })
  const showsFirst = !activeTab?.mainExited
  const showsSecond = activeTab?.splitId !== undefined && (!mobile || !showsFirst)
  const layer = (tab: PanelTab, shellId: string, isPaneShown: boolean) => (
    <TerminalLayer
      key={shellId}
      stack={props}
      tab={tab}
      shellId={shellId}
      isShown={isPaneShown && tab.id === activeTab?.id}
    />
  )
  return (
    <div ref={containerRef} className="flex size-full">
      <div
        ref={paneRef}
        hidden={!showsFirst}
        className={`relative min-w-0 shrink-0 ${showsSecond ? '' : 'grow'}`}
      >
        {tabs.map((tab) => !tab.mainExited && layer(tab, tab.id, true))}
      </div>
      {showsFirst && showsSecond && (
        <SplitDivider split={split} orientation="vertical" label={t('Resize the split terminal')} />
      )}
      <div hidden={!showsSecond} className="relative min-w-0 flex-1">
        {tabs.map((tab) => tab.splitId && layer(tab, tab.splitId, showsSecond))}
      </div>
    </div>
  )
}

let answeredFocusRequest = 0

/**
 * Whether to leave the focus to the composer. After a reload, the composer should get it, but may load later
 * than the terminal.
 */
const isLeftToComposer = () =>
  isPageUntouched() && !isCompactLayout() && selectFocusedPaneId(useAppStore.getState()) !== null

type LayerProps = { stack: TerminalPaneStackProps; tab: PanelTab; shellId: string; isShown: boolean }

function TerminalLayer({ stack, tab, shellId, isShown }: LayerProps) {
  const { projectId, worktreePath } = tab
  const isGlobal = projectId === undefined
  const layer = useRef<HTMLDivElement>(null)
  const surface = useRef<TerminalSurfaceHandle>(null)
  const fontSize = useSharedSettingsStore((settings) => settings.terminalPanelFontSize)
  const focusRequestId = useShellTabStore((state) => state.focusRequestId)
  const isAction = tab.runActionId !== undefined && shellId === tab.id
  const hasEnded = useShellTabStore(({ runningTabs }) => isAction && !runningTabs[shellId])
  const [recorded] = useState(() =>
    isAction ? useTerminalOutputStore.getState().readTail(shellId, 100_000) : undefined,
  )
  const owner = useAppStore(({ projects }) => {
    const project = projectsById(projects).get(projectId ?? '')
    return project && projectConnectionKey(project)
  })
  useEffect(() => adoptShell(shellId, owner), [shellId, owner])

  const visible = stack.visible && isShown
  const takesFocus = shellId === tab.id || tab.mainExited === true
  useEffect(() => {
    if (!visible) return undefined
    let stopWaiting: (() => void) | undefined
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => {
        surface.current?.refit()
        if (!takesFocus) return
        // If the panel only follows the user to another thread, leave the focus in the composer. Otherwise
        // Enter could run the user's message as a command.
        const isAsked = focusRequestId !== answeredFocusRequest || isGlobal
        answeredFocusRequest = focusRequestId
        if (!isAsked && document.activeElement !== document.body) return
        if (isLeftToComposer()) return
        // On a touch screen, the user opened the terminal from a sheet. When the sheet closes, it returns the
        // focus to its button, so focus the terminal after that.
        stopWaiting = whenUncovered(layer.current, () => surface.current?.focus())
      })
    })
    return () => {
      cancelAnimationFrame(frame)
      stopWaiting?.()
    }
  }, [visible, takesFocus, focusRequestId, isGlobal])

  return (
    <div ref={layer} className={`absolute inset-0 ${isShown ? '' : 'invisible'}`}>
      <TerminalSurface
        ref={surface}
        terminalId={shellId}
        visible={visible}
        enabled={!hasEnded}
        baseFontSize={fontSize}
        outputOwner={owner}
        initialScrollback={recorded}
        projectFileScope={projectId ? { projectId, worktreePath } : undefined}
        onActivity={() => projectId && useShellTabStore.getState().markTabActive(tab.id)}
        onTitleChange={(title) => !isAction && stack.onTitleChange(shellId, title)}
        onTerminalResize={(size) => stack.onTerminalResize(shellId, size)}
        onExited={() => stack.onTerminalExited(shellId)}
        onGone={() => {
          forgetShellStart(shellId)
          // The host no longer has the shell. If a project action ran in it, mark the action as ended now,
          // because after a reload, nothing else waits for its end.
          useShellTabStore.getState().markShellExited(shellId)
        }}
        {...(stack.mobile && {
          preferDomRenderer: true,
          touchScrollEnabled: true,
          themeBackgroundVar: '--background',
        })}
      />
    </div>
  )
}
