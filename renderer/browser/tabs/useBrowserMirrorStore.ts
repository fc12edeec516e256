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
import { copyAwaitedText } from '../../frame/toast/onFreshPress.ts'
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
  /** The page stands still until somebody answers it. */
  question: PageQuestion | null
  /** Somebody looks at the host's browser; `paused` while the page can't be seen. */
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

/** A host's browser as a picture, for windows that can't show web pages themselves. */
export const useBrowserMirrorStore = create<BrowserMirror>()(
  quiet((set) => ({
    frame: null,
    status: null,
    question: null,
    watching: false,
    paused: false,
    setState: (state) => {
      // A picture of another tab would take the user's clicks to the wrong page.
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

/** The connection whose host's browser is shown. Frames of other hosts go nowhere. */
let mirror: { connectionKey: string; send: Sender } | undefined
/** The room that the page has here. Its host lays it out for that, if no window of its own shows it. */
let size: PageSize | undefined

const watchMessage = (): HostSocketClientMessage => ({ type: 'browser-watch', size, answers: true })

/** Without a sender, there is no host to show a browser of. */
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

/** False when there is no connection to send it over. */
export function sendBrowserMirrorInput(input: BrowserInput): boolean {
  return send({ type: 'browser-input', input })
}

/** False when the frame is none of the mirror, or came from a host whose browser nobody looks at here. */
export function takeBrowserMirrorFrame(connectionKey: string, frame: HostSocketFrame): boolean {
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
        toast.warning(t('Files for this page can only be chosen in a window on its own machine.'))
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
