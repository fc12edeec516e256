/*
 * Turns wheel, pinch, pointer and click events on the stage into calls to a `LightboxGestures`
 * object and mirrors its transform into React state. A new stage element gets a new object, which
 * measures the elements through a callback. Positions are passed to it relative to the stage's
 * centre.
 */
import { useCallback, useEffect, useMemo, useState, type MouseEvent, type PointerEvent } from 'react'
import { AT_REST, LightboxGestures, type Point } from './LightboxGestures.ts'

const WHEEL_LINE_PX = 16
const WHEEL_SENSITIVITY = 0.002

type Place = { clientX?: number; clientY?: number }
/** Safari's event for a pinch on a trackpad. */
type GestureEvent = Event & Place & { scale?: number }

/**
 * Lets the user zoom, move and swipe the image. Spread `stageProps` on the element around the image. A new
 * `imageKey` resets the zoom.
 */
export function useLightboxGestures(imageKey: string | undefined, onSwipe?: (step: number) => void) {
  // State instead of a ref, so that the listeners are attached when the element appears.
  const [stage, setStage] = useState<HTMLElement | null>(null)
  const [transform, setTransform] = useState(AT_REST)
  const gestures = useMemo(() => {
    // Offset sizes ignore CSS transforms, so zooming doesn't change them.
    const sizeOf = ({ offsetWidth: width, offsetHeight: height }: HTMLElement) => ({ width, height })
    function measure() {
      const image = stage?.querySelector('img')
      return stage && image
        ? { stage: sizeOf(stage), image: sizeOf(image), naturalWidth: image.naturalWidth }
        : undefined
    }
    return new LightboxGestures({ measure, onChange: setTransform })
  }, [stage])

  const pointOf = useCallback(
    ({ clientX, clientY }: Place): Point => {
      if (!stage || clientX === undefined || clientY === undefined) return { x: 0, y: 0 }
      const { left, top, width, height } = stage.getBoundingClientRect()
      // In a stage that starts at 100 and is 400 wide, a `clientX` of 350 becomes 50.
      return { x: clientX - left - width / 2, y: clientY - top - height / 2 }
    },
    [stage],
  )

  useEffect(() => {
    if (!stage || imageKey === undefined) return
    const listening = new AbortController()
    // `preventDefault` has no effect in a passive listener, and the browser would zoom the page.
    const options = { signal: listening.signal, passive: false }
    const zoomBy = (factor: number, place: Place) =>
      gestures.zoomTo(gestures.transform.scale * factor, false, pointOf(place))
    let gestureScale: number | undefined

    function handleWheel(event: WheelEvent): void {
      // Browsers report a trackpad pinch as a wheel event with `ctrlKey`.
      if (!event.ctrlKey) return
      event.preventDefault()
      // The wheel may count in pixels, lines or pages.
      const unit = [1, WHEEL_LINE_PX, stage!.clientHeight][event.deltaMode]!
      // The exponential makes opposite movements cancel out: -100 px zooms by about 1.22 and 100
      // px by about 0.82. Skipped during a gesture, which zooms by itself.
      if (gestureScale === undefined) zoomBy(Math.exp(-event.deltaY * unit * WHEEL_SENSITIVITY), event)
    }
    function handleGesture(event: GestureEvent): void {
      event.preventDefault()
      const scale = event.scale || 1
      if (event.type === 'gesturechange' && gestureScale && !gestures.isPinching)
        zoomBy(scale / gestureScale, event)
      // `scale` counts from the start of the gesture, so a step from 1.2 to 1.5 zooms by 1.25.
      gestureScale = event.type === 'gestureend' ? undefined : scale
    }
    stage.addEventListener('wheel', handleWheel, options)
    for (const type of ['gesturestart', 'gesturechange', 'gestureend'])
      stage.addEventListener(type, handleGesture, options)
    window.addEventListener('resize', () => zoomBy(1, {}), options)
    return () => {
      listening.abort()
      gestures.reset()
    }
  }, [stage, gestures, pointOf, imageKey])

  // Ignores the step that `up` returns, so an interrupted swipe doesn't change the image.
  const cancel = ({ pointerId }: PointerEvent) => void gestures.up(pointerId)
  return {
    transform,
    zoomBy: (step: number) => gestures.step(step),
    onDoubleClick: (event: MouseEvent) => gestures.toggle(pointOf(event)),
    stageProps: {
      ref: setStage,
      onPointerDown(event: PointerEvent) {
        if (imageKey === undefined || event.button !== 0) return
        if (gestures.down(event.pointerId, pointOf(event), event.pointerType === 'touch')) {
          ;(event.target as Element).setPointerCapture(event.pointerId)
        }
      },
      onPointerMove: (event: PointerEvent) =>
        gestures.move(event.pointerId, pointOf(event), onSwipe !== undefined),
      onPointerUp({ pointerId }: PointerEvent) {
        const step = gestures.up(pointerId)
        if (step) onSwipe?.(step)
      },
      onPointerCancel: cancel,
      onLostPointerCapture: cancel,
      // Runs in the capture phase, before the click reaches the elements inside the stage.
      onClickCapture(event: MouseEvent) {
        if (gestures.takeSwallowedClick()) event.stopPropagation()
      },
    },
  }
}
