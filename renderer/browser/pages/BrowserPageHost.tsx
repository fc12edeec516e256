/*
 * Lays out a tab's page, either filling the area or in a centred frame with the emulated device's
 * size times its scale. Dragging a handle sets a temporary size that overrides the emulation at
 * once, while the same size goes to the host at most once per animation frame. When the drag ends,
 * the temporary size is dropped and the frame follows the `emulation` prop again.
 */
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { BrowserDeviceEmulation } from '../../contracts/records/hosts/browser.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { EmbeddedPage } from './EmbeddedPage.tsx'

type Props = {
  tabId: string
  visible: boolean
  emulation?: BrowserDeviceEmulation
  /** An image to show instead of the page. */
  previewDataUrl?: string | null
}

/** Shows a tab's page. If a device is emulated, the frame has that device's size. */
export function BrowserPageHost({ tabId, visible, emulation, previewDataUrl }: Props) {
  const [dragged, setDragged] = useState<Size>()
  // `dragged` replaces the width and height but keeps the scale. For example, 400 × 800 at scale
  // 0.5 gives a frame of 200 × 400 pixels.
  const size = emulation && { ...emulation, ...dragged }
  // This is true from the press on, because `start` reports the unchanged size at once. Until the
  // drag ends, the page under the frame ignores the pointer.
  const isDragging = dragged !== undefined
  return (
    <div className="absolute inset-0 overflow-auto bg-surface-secondary" hidden={!visible}>
      <div
        className={size ? 'relative mx-auto my-6 border border-border shadow-surface' : 'relative size-full'}
        style={size && { width: size.width * size.scale, height: size.height * size.scale }}
      >
        <div
          className={`size-full ${previewDataUrl ? 'invisible' : ''} ${isDragging ? 'pointer-events-none' : ''}`}
        >
          <EmbeddedPage tabId={tabId} visible={visible} />
        </div>
        {emulation && !previewDataUrl && (
          <ResizeHandles tabId={tabId} emulation={emulation} onDrag={setDragged} />
        )}
      </div>
      {previewDataUrl && <PagePreview dataUrl={previewDataUrl} />}
    </div>
  )
}

export function PagePreview({ dataUrl }: { dataUrl: string }) {
  return (
    <img
      src={dataUrl}
      alt=""
      draggable={false}
      className="pointer-events-none absolute inset-0 size-full object-cover object-left-top"
    />
  )
}

type Size = { width: number; height: number }

const HANDLES = [
  { edges: ['width'], label: () => t('Change the width'), place: 'inset-y-0 -right-2 w-2 cursor-ew-resize' },
  {
    edges: ['height'],
    label: () => t('Change the height'),
    place: 'inset-x-0 -bottom-2 h-2 cursor-ns-resize',
  },
  {
    edges: ['width', 'height'],
    label: () => t('Change width and height'),
    place: '-right-3 -bottom-3 size-3 cursor-nwse-resize',
  },
] as const

/**
 * Rounds to whole pixels within 240 to 7680: 812.5 becomes 813, and 100 becomes 240.
 */
const clampSide = (side: number) => Math.min(7680, Math.max(240, Math.round(side)))

function ResizeHandles(props: {
  tabId: string
  emulation: BrowserDeviceEmulation
  onDrag: (size: Size | undefined) => void
}) {
  const { tabId, emulation, onDrag } = props
  const stop = useRef<() => void>(undefined)
  // Ends a running drag on unmount, because its listeners are on the window and would outlive the
  // handles.
  useEffect(() => () => stop.current?.(), [])

  const start = (event: PointerEvent<HTMLElement>, edges: readonly ('width' | 'height')[]) => {
    event.preventDefault()
    // A second press, such as with another finger, ends the first drag, so two sets of listeners
    // never compete.
    stop.current?.()
    event.currentTarget.setPointerCapture(event.pointerId)
    const { clientX, clientY } = event
    const { width, height, scale } = emulation
    const tell = (size: Size) =>
      ignoreFailure(
        callHost('browserSetDeviceEmulation', {
          tabId,
          emulation: { ...emulation, ...size, preset: 'Responsive' },
        }),
      )
    const listening = new AbortController()
    let size: Size = { width, height }
    let frame = 0
    stop.current = () => {
      listening.abort()
      cancelAnimationFrame(frame)
      stop.current = undefined
      onDrag(undefined)
    }
    onDrag(size)
    const { signal } = listening
    const move = (to: globalThis.PointerEvent) => {
      // Movement is measured from the press, so clamping one step doesn't shift the next. Dividing
      // by the scale turns screen pixels into device pixels: at scale 0.5, 50 pixels to the right
      // make a width of 400 become 500.
      size = {
        width: edges.includes('width') ? clampSide(width + (to.clientX - clientX) / scale) : width,
        height: edges.includes('height') ? clampSide(height + (to.clientY - clientY) / scale) : height,
      }
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => {
        onDrag(size)
        tell(size)
      })
    }
    addEventListener('pointermove', move, { signal })
    addEventListener(
      'pointerup',
      () => {
        // `stop` cancels the frame that may still hold the newest size, so that size is sent
        // explicitly afterwards.
        stop.current?.()
        tell(size)
      },
      { signal },
    )
    // A cancelled drag sends nothing more, but sizes that were already sent aren't taken back.
    addEventListener('pointercancel', () => stop.current?.(), { signal })
    addEventListener('blur', () => stop.current?.(), { signal })
  }

  return HANDLES.map(({ edges, label, place }) => (
    <div
      key={place}
      role="separator"
      aria-label={label()}
      className={`absolute touch-none rounded-sm hover:bg-accent/40 ${place}`}
      onPointerDown={(event) => start(event, edges)}
    />
  ))
}
