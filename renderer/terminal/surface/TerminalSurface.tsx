import '@xterm/xterm/css/xterm.css'
import './terminalSurface.css'
import {
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useResolvedTheme } from '../../frame/provider/resolvedTheme.ts'
import { keepOrDisposeTerminal, takeKeptTerminal } from './keptTerminals.ts'
import { DEFAULT_FONT_SIZE, LiveTerminal, type LiveTerminalOptions } from './LiveTerminal.ts'
import { loadGpuRenderer } from './loadGpuRenderer.ts'
import { readTerminalTheme } from './readTerminalTheme.ts'
import { followTappedLinks } from './followTappedLink.ts'
import { scrollByTouch } from './scrollByTouch.ts'
import { selectByTouch } from './selectByTouch.ts'
import { useHostRight } from '../../projects/machines/useHostRight.ts'
import { pairedTerminalOwner } from '../feed/watchRoutedTerminal.ts'
import { TerminalFindBar } from './TerminalFindBar.tsx'
import { registerTerminalFind, unregisterTerminalFind } from './terminalFindBridge.ts'
import { applyTerminalFontFamily, loadTerminalFonts } from './terminalFonts.ts'
import { TerminalMenu } from './TerminalMenu.tsx'
import { TerminalScrollbar } from './TerminalScrollbar.tsx'
import { TerminalStatusBanner } from './TerminalStatusBanner.tsx'

export type TerminalSurfaceHandle = { focus: () => void; refit: () => void }

type Props = LiveTerminalOptions & {
  ref?: Ref<TerminalSurfaceHandle>
  /** Set this to false while no program is expected, to hide the message that none is running. */
  enabled?: boolean
  awaitingStart?: boolean
  preferDomRenderer?: boolean
  /** Whether dragging a finger scrolls, so that only a tap opens the keyboard. */
  touchScrollEnabled?: boolean
  themeBackgroundVar?: string
}

/** A live terminal: a shell, a sign-in, or a thread that shows its agent's own interface. */
export function TerminalSurface({
  ref,
  enabled = true,
  awaitingStart = false,
  preferDomRenderer = false,
  touchScrollEnabled = false,
  themeBackgroundVar = '--content-background',
  ...given
}: Props) {
  const owner = pairedTerminalOwner(given.terminalId, given.outputOwner)
  const readOnly = !useHostRight(owner?.desktopId, 'terminal:operate')
  const options = { ...given, readOnly }
  const { terminalId, outputOwner, visible = true, baseFontSize = DEFAULT_FONT_SIZE } = options
  const pane = useRef<HTMLDivElement>(null)
  const [terminal, setTerminal] = useState<LiveTerminal>()
  const [findToken, setFindToken] = useState(0)
  const findTarget = useMemo(() => ({ open: () => setFindToken((token) => token + 1) }), [])

  const obtainTerminal = useEffectEvent(() => takeKeptTerminal(terminalId) ?? new LiveTerminal(options))
  useLayoutEffect(() => {
    const shown = obtainTerminal()
    const takeOut = shown.showIn(pane.current!)
    // oxlint-disable-next-line react/set-state-in-effect -- The widget needs its pane, and the surrounding components need the widget.
    setTerminal(shown)
    return () => {
      takeOut()
      unregisterTerminalFind(findTarget)
      keepOrDisposeTerminal(terminalId, shown)
    }
  }, [terminalId, outputOwner, findTarget])
  useLayoutEffect(() => terminal?.update(options))

  useImperativeHandle(ref, () => ({
    focus: () => (visible ? terminal?.widget.focus() : undefined),
    refit: () => terminal?.fitter.refit(),
  }))
  useAppearance(terminal, baseFontSize, themeBackgroundVar)
  useRenderer(terminal, visible, preferDomRenderer)
  useEffect(() => {
    if (enabled) terminal?.fitter.refit()
  }, [terminal, enabled])
  useEffect(() => {
    if (!terminal) return undefined
    // The order matters: while the user selects text, the first listener stops all touch events, so that the
    // second one doesn't scroll or open a link.
    const listeners = [selectByTouch, touchScrollEnabled ? scrollByTouch : followTappedLinks]
    const ends = listeners.map((listen) => listen(pane.current!, terminal.widget))
    return () => ends.forEach((end) => end())
  }, [terminal, touchScrollEnabled])

  function closeFind() {
    setFindToken(0)
    terminal?.widget.focus()
  }

  return (
    <div className="quorvane-terminal-shell" style={{ background: `var(${themeBackgroundVar})` }}>
      <TerminalMenu widget={terminal?.widget} readOnly={readOnly}>
        <div
          ref={pane}
          data-terminal-id={terminalId}
          data-own-context-menu
          className="size-full overflow-hidden"
          onFocus={() => registerTerminalFind(findTarget)}
          onPointerDownCapture={(event) => {
            if (touchScrollEnabled && event.pointerType === 'touch') event.stopPropagation()
            else {
              terminal?.widget.focus()
              // Forget the match of the search. Otherwise, the next output would select it again and replace
              // the user's selection.
              terminal?.search.clearDecorations()
            }
          }}
          // Below the last row, a press would move the focus out of the terminal.
          onMouseDown={(event) => event.preventDefault()}
        />
      </TerminalMenu>
      {terminal && <TerminalScrollbar widget={terminal.widget} />}
      {terminal && enabled && (
        <TerminalStatusBanner
          terminalId={terminalId}
          session={terminal.session}
          awaitingStart={awaitingStart}
        />
      )}
      {terminal && findToken > 0 && (
        <TerminalFindBar search={terminal.search} openToken={findToken} onClose={closeFind} />
      )}
    </div>
  )
}

function useAppearance(
  terminal: LiveTerminal | undefined,
  baseFontSize: number,
  backgroundVar: string,
): void {
  const appearance = useResolvedTheme()
  const preset = useSharedSettingsStore((settings) => settings.themePreset)
  const customThemes = useSharedSettingsStore((settings) => settings.customThemes)
  const fontFamily = useSharedSettingsStore((settings) => settings.terminalFontFamily)
  const scrollSpeed = useSharedSettingsStore((settings) => settings.scrollSpeed)

  useLayoutEffect(() => {
    const paint = () => terminal?.paint(readTerminalTheme(appearance, backgroundVar))
    paint()
    // Paint again on the next frame, because the parent's effect that applies a new theme's colors runs after
    // this one.
    const frame = requestAnimationFrame(paint)
    return () => cancelAnimationFrame(frame)
  }, [terminal, appearance, preset, customThemes, backgroundVar])

  useEffect(() => {
    terminal?.setScrollSpeed(scrollSpeed)
  }, [terminal, scrollSpeed])

  useEffect(() => {
    let isWanted = true
    void loadTerminalFonts(fontFamily, baseFontSize).then(() => {
      if (!isWanted || !terminal) return
      applyTerminalFontFamily(terminal.widget, fontFamily)
      terminal.fitter.refit()
    })
    return () => void (isWanted = false)
  }, [terminal, fontFamily, baseFontSize])
}

/**
 * Uses the GPU renderer for visible terminals only, because browsers limit the number of graphics contexts.
 */
function useRenderer(terminal: LiveTerminal | undefined, visible: boolean, preferDom: boolean): void {
  const hasFailed = useRef(false)
  useEffect(() => {
    if (!terminal || !visible) return undefined
    const { widget, fitter } = terminal
    const renderer =
      preferDom || hasFailed.current ? undefined : loadGpuRenderer(widget, () => (hasFailed.current = true))
    widget.refresh(0, widget.rows - 1)
    fitter.nudge()
    fitter.refit()
    return () => renderer?.dispose()
  }, [terminal, visible, preferDom])
}
