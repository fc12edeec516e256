import { type ClipboardEvent, type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { PageInput, PageViewNews } from '../../contracts/shell/pageView.ts'
import type { BrowserFrameMetadata, PageQuestion } from '../../contracts/wire/frames.ts'
import { useResolvedTheme } from '../../frame/provider/resolvedTheme.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { pastedFiles } from '../../frame/util/pastedFiles.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { browserShortcut, holdsCommandKey } from '../panel/browserShortcut.ts'
import { createKeyReader, modifierBits } from './keyInput.ts'
import { mirrorPointToPage, type PagePoint, wheelPixels } from './pagePoint.ts'
import { PageQuestionDialog } from './PageQuestionDialog.tsx'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const

/**
 * Returns which button is pressed while the mouse moves. Without it, the user can't select text or drag on
 * the page.
 */
const heldButton = (buttons: number) =>
  buttons & 1 ? 'left' : buttons & 4 ? 'middle' : buttons & 2 ? 'right' : 'none'

/**
 * Shows a web page that the host's browser renders. It receives pictures, and sends the user's input back. A
 * hidden text field receives the keys, so that input methods and the clipboard work as usual.
 */
export function EmbeddedPage({ tabId, visible }: { tabId: string; visible: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const metadata = useRef<BrowserFrameMetadata>(undefined)
  const appearance = useResolvedTheme()
  const [viewId] = useState(() => crypto.getRandomValues(new Uint32Array(1))[0]! >>> 1)
  const [isDrawn, setDrawn] = useState(false)
  const [question, setQuestion] = useState<PageQuestion | null>(null)

  const send = (input: PageInput) => ignoreFailure(callHost('sendPageInput', { viewId, input }))

  const take = useEffectEvent((news: PageViewNews) => {
    if (news.viewId !== viewId) return
    if (news.kind === 'cursor') canvas.current!.style.cursor = news.cursor
    else if (news.kind === 'question') setQuestion(news.question)
    else if (news.kind === 'copied') copyText(news.text).catch(showFailure)
    else if (news.tabId === tabId) {
      metadata.current = news.metadata
      setDrawn(true)
      drawNewest(canvas.current, news.image)
    }
  })
  useEffect(() => readBridge()?.onPageView?.((news) => take(news)), [])

  useEffect(() => {
    const element = canvas.current
    if (!visible || !element) return
    const show = () => {
      const { clientWidth: width, clientHeight: height } = element
      if (width && height)
        ignoreFailure(
          callHost('showPage', { viewId, width, height, pixelRatio: devicePixelRatio, appearance }),
        )
    }
    const watcher = new ResizeObserver(show)
    watcher.observe(element)
    ignoreFailure(callHost('browserAttachWebContents', { tabId, webContentsId: viewId }))
    return () => {
      watcher.disconnect()
      // Remove the page's question (such as a `confirm` dialog), because a hidden page accepts no answer. The
      // page asks again when it is shown.
      setQuestion(null)
      ignoreFailure(callHost('hidePage', viewId))
    }
  }, [tabId, viewId, visible, appearance])

  const pointAt = (x: number, y: number) =>
    metadata.current && mirrorPointToPage(canvas.current?.getBoundingClientRect(), metadata.current, x, y)

  const lastPoint = useRef<PagePoint>(undefined)
  const sendMouse = (event: PointerEvent, action: 'pressed' | 'released' | 'moved') => {
    const { buttons } = event
    // If the user drags beyond the page, the pointer stays at its edge and is released there.
    const isDragged = action === 'released' || (action === 'moved' && buttons > 0)
    const point = pointAt(event.clientX, event.clientY) ?? (isDragged ? lastPoint.current : undefined)
    if (!point) return
    lastPoint.current = point
    const button = action === 'moved' ? heldButton(buttons) : (BUTTONS[event.button] ?? 'none')
    send({
      kind: 'mouse',
      action,
      ...point,
      button,
      buttons,
      clicks: action === 'moved' ? 0 : clicks.current,
      modifiers: modifierBits(event),
    })
  }

  // The number of quick clicks in a row. Pointer events don't contain it.
  const clicks = useRef(1)
  const lastPress = useRef({ at: 0, x: 0, y: 0 })
  const press = (event: PointerEvent<HTMLCanvasElement>) => {
    event.preventDefault()
    field.current?.focus({ preventScroll: true })
    event.currentTarget.setPointerCapture(event.pointerId)
    const { timeStamp: at, clientX: x, clientY: y } = event
    const last = lastPress.current
    const isAgain = at - last.at < 500 && Math.hypot(x - last.x, y - last.y) < 5
    clicks.current = isAgain ? clicks.current + 1 : 1
    lastPress.current = { at, x, y }
    sendMouse(event, 'pressed')
  }

  const scroll = useEffectEvent((event: WheelEvent) => {
    const point = pointAt(event.clientX, event.clientY)
    if (!point) return
    event.preventDefault()
    const deltas = wheelPixels(event, metadata.current!.deviceHeight)
    send({ kind: 'wheel', ...point, ...deltas, modifiers: modifierBits(event) })
  })
  useEffect(() => {
    const element = canvas.current
    const listener = (event: WheelEvent) => scroll(event)
    // React's own wheel listener is passive, so it couldn't prevent the window from scrolling.
    element?.addEventListener('wheel', listener, { passive: false })
    return () => element?.removeEventListener('wheel', listener)
  }, [])

  const [readKey] = useState(createKeyReader)
  const handleKey = (event: KeyboardEvent) => {
    const input = browserShortcut(event) ? undefined : readKey(event)
    if (!input) return
    event.preventDefault()
    const isCopy = holdsCommandKey(event) && ['c', 'x'].includes(commandLetter(event))
    if (isCopy && input.action === 'down') {
      const copied = callHost('readPageSelection', viewId).then((text) => (text ? copyText(text) : undefined))
      // Send the key only after the text was copied, because the page may remove it, such as after Ctrl+X.
      return ignoreFailure(copied.then(() => send(input)))
    }
    send(input)
  }

  const pastePicture = (event: ClipboardEvent) => {
    const picture = pastedFiles(event.clipboardData).find(({ type }) => type.startsWith('image/'))
    if (!picture) return
    event.preventDefault()
    const sending = readBase64(picture).then((data) =>
      callHost('sendPageInput', { viewId, input: { kind: 'picture', type: picture.type, data } }),
    )
    sending.catch(showFailure)
  }

  const typeWhatStands = () => {
    const typed = field.current?.value
    if (!typed) return
    field.current!.value = ''
    send({ kind: 'text', text: typed })
  }

  return (
    <>
      <canvas
        ref={canvas}
        data-tab-id={tabId}
        aria-busy={!isDrawn}
        className="block size-full touch-none bg-white"
        onPointerDown={press}
        onPointerUp={(event) => sendMouse(event, 'released')}
        onPointerCancel={(event) => sendMouse(event, 'released')}
        onPointerMove={(event) => sendMouse(event, 'moved')}
        onContextMenu={(event) => event.preventDefault()}
      />
      <textarea
        ref={field}
        aria-label={t('Web page')}
        tabIndex={visible ? 0 : -1}
        autoCapitalize="off"
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        // This text field must stay `visible`, because it receives keys even while a preview image hides the
        // page, such as after the user selects an address.
        className="pointer-events-none visible absolute top-0 left-0 size-px resize-none opacity-0"
        onKeyDown={(event) => handleKey(event.nativeEvent)}
        onKeyUp={(event) => handleKey(event.nativeEvent)}
        onPaste={pastePicture}
        onInput={(event) => !(event.nativeEvent as InputEvent).isComposing && typeWhatStands()}
        onCompositionEnd={typeWhatStands}
      />
      <PageQuestionDialog
        question={question}
        onAnswer={(answer) => ignoreFailure(callHost('answerPage', { viewId, ...answer }))}
      />
    </>
  )
}

function readBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve((reader.result as string).replace(/^[^,]*,/, ''))
    reader.onerror = () => reject(reader.error ?? new Error(t("The file couldn't be read.")))
    reader.readAsDataURL(file)
  })
}

const decoding = new WeakMap<HTMLCanvasElement, { next?: Uint8Array<ArrayBuffer> }>()

/** Draws an image. While one is being decoded, only the newest of the following images is kept. */
function drawNewest(canvas: HTMLCanvasElement | null, image: Uint8Array<ArrayBuffer>): void {
  if (!canvas) return
  const busy = decoding.get(canvas)
  if (busy) {
    busy.next = image
    return
  }
  const state: { next?: Uint8Array<ArrayBuffer> } = {}
  decoding.set(canvas, state)
  const drawn = createImageBitmap(new Blob([image], { type: 'image/jpeg' })).then((bitmap) => {
    if (canvas.width !== bitmap.width) canvas.width = bitmap.width
    if (canvas.height !== bitmap.height) canvas.height = bitmap.height
    canvas.getContext('2d', { alpha: false })?.drawImage(bitmap, 0, 0)
    bitmap.close()
  })
  ignoreFailure(
    drawn.finally(() => {
      decoding.delete(canvas)
      if (state.next) drawNewest(canvas, state.next)
    }),
  )
}
