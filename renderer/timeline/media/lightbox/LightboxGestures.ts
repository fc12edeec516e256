import { clamp } from '../../../frame/util/clamp.ts'

const MAX_SCALE = 4
const DOUBLE_CLICK_SCALE = 2
const CLICK_SLOP = 4
const SWIPE_START = 10
const SWIPE_COMMIT = 48

/** A position, relative to the middle of the area around the image. */
export type Point = { x: number; y: number }
type Size = { width: number; height: number }

export type LightboxTransform = {
  scale: number
  isLargest: boolean
  pan: Point
  /** How far a swipe has moved the image. */
  swipeX: number
  /** Whether to animate the change. False while the user moves the image. */
  animate: boolean
}

const CENTER = { x: 0, y: 0 }
export const AT_REST: LightboxTransform = {
  scale: 1,
  isLargest: false,
  pan: CENTER,
  swipeX: 0,
  animate: true,
}

type Surroundings = {
  /** The sizes in the layout, before any transform. */
  measure: () => { stage: Size; image: Size; naturalWidth: number } | undefined
  onChange: (transform: LightboxTransform) => void
}

/** Computes how pointers move an image: pan, pinch and swipe. Doesn't depend on events or elements. */
export class LightboxGestures {
  transform = AT_REST
  /** Whether to ignore the click at the end of a drag, which must not close the lightbox. */
  #swallowsClick = false
  readonly #pointers = new Map<number, { start: Point; at: Point; isTouch: boolean }>()
  #wasMultiTouch = false
  #isSwiping = false
  readonly #surroundings: Surroundings

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
  }

  /**
   * A picture of a whole page is first shown as a thin strip. To make it readable, allow zooming until a
   * pixel of the picture is as large as one of the screen.
   */
  get #maxScale(): number {
    const { image, naturalWidth = 0 } = this.#surroundings.measure() ?? {}
    return Math.max(MAX_SCALE, image?.width ? naturalWidth / image.width : 0)
  }

  get isPinching(): boolean {
    return this.#pointers.size > 1
  }

  takeSwallowedClick(): boolean {
    const swallows = this.#swallowsClick
    this.#swallowsClick = false
    return swallows
  }

  reset(): void {
    this.#pointers.clear()
    this.#isSwiping = this.#wasMultiTouch = false
    this.#set(AT_REST)
  }

  step(by: number): void {
    this.zoomTo(this.transform.scale + (by * this.#maxScale) / MAX_SCALE, true)
  }

  toggle(at: Point): void {
    const largest = this.#maxScale
    const closer = largest > MAX_SCALE ? largest : DOUBLE_CLICK_SCALE
    this.zoomTo(this.transform.scale > 1 ? 1 : closer, true, at)
  }

  /** Zooms, and moves the image so that its point at `from` ends up at `to`. */
  zoomTo(wanted: number, animate: boolean, from = CENTER, to = from): void {
    if (!(wanted > 0) || !Number.isFinite(wanted)) return
    const { scale: before, pan: panBefore } = this.transform
    const max = this.#maxScale
    const scale = clamp(wanted, { min: 1, max })
    const along = (axis: 'x' | 'y') => to[axis] - ((from[axis] - panBefore[axis]) * scale) / before
    const pan = this.#withinLimits({ x: along('x'), y: along('y') }, scale)
    this.#set({ scale, isLargest: scale === max, pan, animate })
  }

  /**
   * Call it when a pointer is pressed. Returns false if it is ignored, because a mouse can't move an image
   * that fits.
   */
  down(id: number, at: Point, isTouch: boolean): boolean {
    if (this.#pointers.size === 0) this.#swallowsClick = this.#wasMultiTouch = this.#isSwiping = false
    if (!isTouch && this.transform.scale <= 1) return false
    this.#pointers.set(id, { start: at, at, isTouch })
    if (this.isPinching) {
      this.#swallowsClick = this.#wasMultiTouch = true
      this.#isSwiping = false
    }
    this.#set({ swipeX: 0, animate: false })
    return true
  }

  move(id: number, at: Point, canSwipe: boolean): void {
    const pointer = this.#pointers.get(id)
    if (!pointer || distance(pointer.at, at) === 0) return
    const firstTwo = () => [...this.#pointers.values()].map((other) => other.at) as [Point, Point]
    const [before, previous] = [firstTwo(), pointer.at]
    pointer.at = at
    if (distance(pointer.start, at) >= CLICK_SLOP) this.#swallowsClick = true

    const { scale } = this.transform
    if (this.isPinching) {
      const after = firstTwo()
      this.zoomTo(
        (scale * distance(...after)) / distance(...before),
        false,
        middle(...before),
        middle(...after),
      )
    } else if (pointer.isTouch && !this.#wasMultiTouch && scale <= 1 && canSwipe) {
      this.#isSwiping ||= isSideways(pointer.start, at, SWIPE_START)
      if (this.#isSwiping) this.#set({ swipeX: at.x - pointer.start.x })
    } else {
      this.zoomTo(scale, false, previous, at)
    }
  }

  /**
   * Call it when a pointer is released. Returns 1 or -1 if the user has swiped to the next or previous image,
   * else 0.
   */
  up(id: number): -1 | 0 | 1 {
    const pointer = this.#pointers.get(id)
    this.#pointers.delete(id)
    if (!pointer || !this.#isSwiping) return 0
    this.#isSwiping = false
    this.#set({ swipeX: 0, animate: true })
    if (!isSideways(pointer.start, pointer.at, SWIPE_COMMIT)) return 0
    return pointer.at.x < pointer.start.x ? 1 : -1
  }

  #withinLimits(pan: Point, scale: number): Point {
    const sizes = this.#surroundings.measure()
    if (!sizes || scale <= 1) return CENTER
    const limit = (side: keyof Size) => Math.max(0, (sizes.image[side] * scale - sizes.stage[side]) / 2)
    return { x: clamp(pan.x, within(limit('width'))), y: clamp(pan.y, within(limit('height'))) }
  }

  #set(change: Partial<LightboxTransform>): void {
    this.transform = { ...this.transform, ...change }
    this.#surroundings.onChange(this.transform)
  }
}

const within = (limit: number) => ({ min: -limit, max: limit })
const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)
const middle = (a: Point, b: Point) => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 })

function isSideways(from: Point, to: Point, least: number): boolean {
  const sideways = Math.abs(to.x - from.x)
  return sideways >= least && sideways > 1.2 * Math.abs(to.y - from.y)
}
