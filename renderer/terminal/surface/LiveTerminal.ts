import { SearchAddon } from '@xterm/addon-search'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { type ITheme, Terminal } from '@xterm/xterm'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import { t } from '../../frame/text/t.ts'
import { isNavigatingByKeyboard } from '../../frame/util/keyboardUse.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { findServer } from '../../projects/machines/machine.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { callHost } from '../../runtime/bridge.ts'
import { openSystemBrowserUrl } from '../../runtime/values/links.ts'
import { currentPlatform } from '../../runtime/values/platform.ts'
import { openWrittenLink } from '../../browser/openWrittenLink.ts'
import { isManagedLoopbackTerminalLegActive } from '../feed/terminalFeeds.ts'
import { pairedTerminalOwner, watchRoutedTerminal } from '../feed/watchRoutedTerminal.ts'
import { createFileLinkSource, type ProjectFileScope } from './createFileLinkSource.ts'
import { followShellFolder } from './followShellFolder.ts'
import { keepToLayout } from './keepToLayout.ts'
import { translateTyped } from './nextTypedKey.ts'
import { createKeyFilter, takeCopiesOfPrograms } from './terminalClipboard.ts'
import { TerminalFitter } from './TerminalFitter.ts'
import { terminalFontStack } from './terminalFonts.ts'
import { registerTerminalInputQueue } from './TerminalInputQueue.ts'
import { TerminalLinkProvider } from './TerminalLinkProvider.ts'
import { type TerminalLink, TerminalSession } from './TerminalSession.ts'

export type LiveTerminalOptions = {
  terminalId: string
  /** The connection key of the paired host that runs the terminal, if known. */
  outputOwner?: string | undefined
  /** The text to show until the host answers. Empty for a new terminal. */
  initialScrollback?: string | undefined
  projectFileScope?: ProjectFileScope | undefined
  openLinksInNativeBrowser?: boolean
  baseFontSize?: number
  visible?: boolean
  /** Whether the device may watch the host's terminals, but not type in them. */
  readOnly?: boolean
  onTerminalResize?: ((size: TerminalSize) => void) | undefined
  onExited?: (exitCode: number | null) => void
  /**
   * Called when the host has lost the program, so that the caller can start a new one. The terminal reports
   * its size again right afterwards, because the new program needs it.
   */
  onGone?: () => void
  /** Called on output and on the bell. */
  onActivity?: () => void
  onTitleChange?: (title: string) => void
}

export const DEFAULT_FONT_SIZE = 12

/**
 * A terminal widget connected to a terminal on a host. It can be removed from the page and added again
 * without losing output.
 */
export class LiveTerminal {
  readonly widget: Terminal
  readonly search = new SearchAddon()
  readonly session: TerminalSession
  readonly fitter: TerminalFitter
  #options: LiveTerminalOptions
  #pane: HTMLElement | undefined
  #sending: Promise<unknown> = Promise.resolve()
  readonly #screen = document.createElement('div')

  constructor(options: LiveTerminalOptions) {
    const { terminalId, outputOwner, projectFileScope, initialScrollback } = options
    const widget = (this.widget = createWidget(isOnWindows(terminalId, outputOwner)))
    this.#options = options
    this.#screen.className = 'size-full'
    // Register this clipboard handler before the session registers its own. The latest handler runs first, so
    // the session can ignore old clipboard sequences during a replay.
    takeCopiesOfPrograms(widget)
    this.session = new TerminalSession(widget, linkTo(terminalId, outputOwner))
    this.fitter = new TerminalFitter(widget, {
      readPane: () => this.#readPane(),
      isBusy: () => this.session.replay.replayingAtRecordedColumns,
      onSettled: (size) => this.#options.onTerminalResize?.(size),
      mayDecide: () => !this.#options.readOnly,
      send: (size) => {
        // Send the sizes one after another, so that the latest one arrives last.
        const resize = () => callHost('resizeTerminal', { threadId: terminalId, ...size })
        return (this.#sending = this.#sending.then(resize, resize))
      },
    })
    this.session.listener = {
      onFirstOutput: () => this.fitter.refit(),
      onSize: (size) => this.fitter.follow(size),
      onReplayed: () => this.fitter.nudge(),
      onExited: (exitCode) => this.#options.onExited?.(exitCode),
      onGone: () => {
        const { onGone } = this.#options
        if (onGone) this.session.keepPast()
        else this.session.noteLoss()
        onGone?.()
        this.fitter.refit()
      },
    }
    const openUrl = (url: string) => this.#openUrl(url)
    widget.options.linkHandler = { activate: (_event, url) => openUrl(url) }
    widget.loadAddon(this.search)
    widget.registerLinkProvider(
      new TerminalLinkProvider(
        widget,
        openUrl,
        createFileLinkSource(terminalId, projectFileScope),
        followShellFolder(widget),
      ),
    )
    const isForWidget = createKeyFilter(widget)
    widget.attachCustomKeyEventHandler((event) => {
      keepToLayout(widget, event)
      return isForWidget(event)
    })
    widget.onData((data) => {
      if (!this.#options.readOnly) this.session.type(translateTyped(terminalId, data))
    })
    // Programs can request mouse positions in a binary format. Beyond column 95, it contains bytes that can't
    // be sent as text, so drop these reports.
    widget.onBinary((data) => {
      if (!this.#options.readOnly && /^\p{ASCII}*$/u.test(data)) this.session.type(data)
    })
    widget.onKey(() => {
      if (this.#options.readOnly) this.session.status.setState({ inputRefused: true })
    })
    widget.onTitleChange((title) => this.#options.onTitleChange?.(title))
    widget.onBell(() => this.#options.onActivity?.())
    widget.onWriteParsed(() => this.#options.onActivity?.())
    this.session.start(initialScrollback)
  }

  update(options: LiveTerminalOptions): void {
    this.#options = options
  }

  paint(theme: ITheme): void {
    this.widget.options.theme = theme
  }

  setScrollSpeed(speed: number): void {
    this.widget.options.scrollSensitivity = speed
  }

  /** Adds the terminal to a pane. Returns a function that removes it. */
  showIn(pane: HTMLElement): () => void {
    this.#pane = pane
    pane.append(this.#screen)
    if (!this.widget.element) {
      this.widget.open(this.#screen)
      // Enable the support for screen readers only for users who navigate with the keyboard. It is slow,
      // because it maintains a text copy of the screen and announces new output.
      this.widget.textarea?.addEventListener('focus', () => {
        this.widget.options.screenReaderMode = isNavigatingByKeyboard()
      })
    }
    const unregister = this.#options.readOnly
      ? () => {}
      : registerTerminalInputQueue(this.#options.terminalId, this.session.input)
    const observer = new ResizeObserver(() => this.fitter.schedule())
    observer.observe(pane)
    const noteUse = () => {
      if (!document.hidden) this.fitter.noteUse()
    }
    const signs = ['pointermove', 'pointerdown', 'keydown'] as const
    for (const sign of signs) pane.addEventListener(sign, noteUse, { capture: true, passive: true })
    addEventListener('focus', noteUse)
    // When a phone wakes up, its browser sends only this event, and no `focus`.
    document.addEventListener('visibilitychange', noteUse)
    return () => {
      for (const sign of signs) pane.removeEventListener(sign, noteUse, { capture: true })
      removeEventListener('focus', noteUse)
      document.removeEventListener('visibilitychange', noteUse)
      observer.disconnect()
      unregister()
      this.#screen.remove()
      this.#pane = undefined
      this.#options = { terminalId: this.#options.terminalId }
    }
  }

  dispose(): void {
    this.session.dispose()
    this.widget.dispose()
  }

  #readPane() {
    const { visible = true, baseFontSize = DEFAULT_FONT_SIZE } = this.#options
    const pane = visible ? this.#pane : undefined
    return pane && { width: pane.clientWidth, height: pane.clientHeight, baseFontSize }
  }

  /** Opens a link. Any program can print one, so only web addresses are allowed. */
  #openUrl(url: string): void {
    if (!/^https?:\/\//i.test(url)) return
    if (this.#options.openLinksInNativeBrowser) openSystemBrowserUrl(url).catch(showFailure)
    else openWrittenLink(url)
  }
}

function linkTo(threadId: string, ownerKey: string | undefined): TerminalLink {
  const readOwner = () => pairedTerminalOwner(threadId, ownerKey)?.desktopId
  const owner = readOwner()
  return {
    watch: (callbacks) => watchRoutedTerminal(threadId, callbacks, ownerKey),
    readScrollback: () =>
      owner || isManagedLoopbackTerminalLegActive()
        ? undefined
        : callHost('readTerminalScrollback', { threadId }),
    write: (data) => callHost('writeTerminal', { threadId, data }),
    isCurrent: () => readOwner() === owner,
  }
}

function isOnWindows(threadId: string, ownerKey: string | undefined): boolean {
  const owner = pairedTerminalOwner(threadId, ownerKey)
  const { servers } = remoteServers.getState()
  return (owner ? findServer(servers, owner.desktopId)?.platform : currentPlatform()) === 'win32'
}

/**
 * The first build of Windows that rewraps lines when the width changes, so that the widget does it, too. The
 * constant also works for newer builds, because the widget only checks for this minimum.
 */
const WINDOWS_PTY = { backend: 'conpty', buildNumber: 21376 } as const

function createWidget(onWindows: boolean): Terminal {
  const { terminalFontFamily } = useSharedSettingsStore.getState()
  Terminal.strings.promptLabel = t('Terminal input')
  const widget = new Terminal({
    allowProposedApi: true,
    cursorStyle: 'bar',
    cursorInactiveStyle: 'outline',
    scrollback: 5000,
    fastScrollSensitivity: 10,
    // Hide the widget's scrollbar, because `TerminalSurface` renders another.
    scrollbar: { width: 0.01 },
    fontSize: DEFAULT_FONT_SIZE,
    fontFamily: terminalFontStack(terminalFontFamily),
    minimumContrastRatio: 4.5,
    rescaleOverlappingGlyphs: true,
    // Make the widget behave like a Windows console. Otherwise, enlarging the terminal would bring back lines
    // from the scrollback, and Windows would write over them.
    ...(onWindows && { windowsPty: WINDOWS_PTY }),
    wordSeparator: ` ()[]{}'",;:`,
    vtExtensions: {
      kittyKeyboard: true,
      kittySgrBoldFaintControl: true,
      win32InputMode: true,
      colorSchemeQuery: true,
    },
  })
  widget.loadAddon(new Unicode11Addon())
  widget.unicode.activeVersion = '11'
  return widget
}
