import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { BrowserState } from '../../contracts/records/hosts/browser.ts'
import type {
  BrowserFrameMetadata,
  BrowserInput,
  BrowserMirrorStatus,
  HostSocketClientMessage,
  HostSocketFrame,
  PageQuestion,
  PageSize,
} from '../../contracts/wire/frames.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { copyAwaitedText } from '../../frame/toast/withUserActivation.ts'
import { quiet } from '../../state/app/quiet.ts'
import { useBrowserTabsStore } from './useBrowserTabsStore.ts'

interface MirrorFrame {
  tabId: string
  dataUrl: string
  metadata: BrowserFrameMetadata
}

interface BrowserMirror {
  frame: MirrorFrame | null
  status: BrowserMirrorStatus | null
  /**
   * What the page asks the user, such as a `confirm()` dialog. The page is blocked until the user answers.
   */
  question: PageQuestion | null
  /**
   * `watching`: whether a view of this window shows the host's browser. `paused`: whether that view is hidden
   * at the moment.
   */
  watching: boolean
  paused: boolean
  setState: (state: BrowserState) => void
  setFrame: (frame: MirrorFrame | null) => void
  setStatus: (status: BrowserMirrorStatus | null) => void
  setQuestion: (question: PageQuestion | null) => void
  setWatching: (isWatching: boolean) => void
  setPaused: (isPaused: boolean) => void
  reset: () => void
}

/** The picture of a host's browser, for windows that can't show web pages themselves. */
export const useBrowserMirrorStore = create<BrowserMirror>()(
  quiet((set) => ({
    frame: null,
    status: null,
    question: null,
    watching: false,
    paused: false,
    setState: (state) => {
      // If another tab has become active, remove the previous tab's picture. The user's clicks on it would go
      // to the wrong page.
      set(({ frame }) => (frame && frame.tabId !== state.activeTabId ? { frame: null } : {}))
      useBrowserTabsStore.getState().setState(state)
    },
    setFrame: (frame) => set({ frame }),
    setStatus: (status) => set({ status }),
    setQuestion: (question) => set({ question }),
    setWatching: (watching) => set({ watching }),
    setPaused: (paused) => set({ paused }),
    reset: () => {
      set({ frame: null, status: null, question: null, watching: false, paused: false })
      useBrowserTabsStore.getState().resetOwner()
    },
  })),
)

type Sender = (message: HostSocketClientMessage) => boolean

/** The connection to the host whose browser is shown. Pictures from other hosts are ignored. */
let mirror: { connectionKey: string; send: Sender } | undefined
/**
 * The available space for the page. The host uses it as the page's size, unless one of its own windows shows
 * the page.
 */
let size: PageSize | undefined

const watchMessage = (): HostSocketClientMessage => ({ type: 'browser-watch', size, answers: true })

/** Sets the connection to the host whose browser is shown. `send` is undefined if there is no connection. */
export function setBrowserMirrorSender(connectionKey: string | undefined, send: Sender | undefined): void {
  mirror = connectionKey !== undefined && send ? { connectionKey, send } : undefined
  if (isWatching()) send?.(watchMessage())
}

const isWatching = () => {
  const { watching, paused } = useBrowserMirrorStore.getState()
  return watching && !paused
}

export function resizeBrowserMirror(room: PageSize): void {
  if (isSameData(size, room)) return
  size = room
  if (isWatching()) send(watchMessage())
}

export function watchBrowserMirror(): void {
  const { setWatching, setPaused } = useBrowserMirrorStore.getState()
  setWatching(true)
  setPaused(false)
  send(watchMessage())
}

export function unwatchBrowserMirror(): void {
  useBrowserMirrorStore.getState().setWatching(false)
  send({ type: 'browser-unwatch' })
}

export function pauseBrowserMirror(): void {
  useBrowserMirrorStore.getState().setPaused(true)
  send({ type: 'browser-unwatch' })
}

export function resumeBrowserMirror(): void {
  const { setPaused, watching } = useBrowserMirrorStore.getState()
  setPaused(false)
  if (watching) send(watchMessage())
}

/** Returns false if there is no connection. */
export function sendBrowserMirrorInput(input: BrowserInput): boolean {
  return send({ type: 'browser-input', input })
}

/**
 * Handles a message from a host. Returns false if it isn't about the browser, or comes from another host than
 * the one whose browser is shown.
 */
export function handleMirrorFrame(connectionKey: string, frame: HostSocketFrame): boolean {
  if (mirror?.connectionKey !== connectionKey) return false
  const { setState, setFrame, setStatus, setQuestion } = useBrowserMirrorStore.getState()
  switch (frame.type) {
    case 'browser-state':
      setState(frame.state)
      return true
    case 'browser-frame': {
      const { tabId, data, metadata } = frame
      setFrame({ tabId, dataUrl: `data:image/jpeg;base64,${data}`, metadata })
      return true
    }
    case 'browser-mirror-status':
      setStatus(frame.status)
      return true
    case 'browser-question':
      if (frame.question?.kind === 'files')
        toast.warning(t('You can only choose files for this page in a window on the machine that runs it.'))
      else setQuestion(frame.question)
      return true
    case 'browser-copied':
      copyAwaitedText(frame.text).catch(showFailure)
      return true
    default:
      return false
  }
}

function send(message: HostSocketClientMessage): boolean {
  return mirror?.send(message) ?? false
}
