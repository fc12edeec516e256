/*
 * Runs the animations that show an agent at work, all with a single timer. CSS animations would repaint at
 * the screen's refresh rate, for each working thread, all day. This timer slows down in the background, and
 * stops when nothing is visible.
 */

export type Motion = 'shimmer' | 'scan' | 'pulse'

const TICK_MS = 50
const UNFOCUSED_TICK_MS = 200
const SHIMMER_PERIOD_MS = 2200
const SCAN_PERIOD_MS = 1600
const PULSE_PERIOD_MS = 1800
const PULSE_STEP_MS = 600

/**
 * `time` is in milliseconds. `tick` is the current timer interval, which the scan uses as its
 * step.
 */
type Painter = (time: number, tick: number) => void

/**
 * Holds all joined elements, visible or not. It stores factories because an element that comes
 * back into view gets a new painter.
 */
const observed = new Map<Element, () => Painter>()
/**
 * The subset that is painted. The timer runs only while this has entries.
 */
const onScreen = new Map<Element, Painter>()
let timer: ReturnType<typeof setInterval> | undefined
let interval = 0
let surroundings: ReturnType<typeof watchSurroundings> | undefined

/** Animates the element while it is visible. Returns the function that stops the animation. */
export function joinAnimationClock(element: HTMLElement | SVGElement, motion: Motion): () => void {
  const createPainter = () => painters[motion](element)
  surroundings ??= watchSurroundings()
  observed.set(element, createPainter)
  surroundings.viewport.observe(element)
  // Counts as visible until the observer reports, so the first frame doesn't wait for it.
  onScreen.set(element, createPainter())
  adjustClock()

  return () => {
    surroundings?.viewport.unobserve(element)
    observed.delete(element)
    onScreen.delete(element)
    adjustClock()
    // The last one to leave removes the listeners and the observer. The next join creates them
    // again.
    if (observed.size > 0) return
    surroundings?.stop()
    surroundings = undefined
  }
}

/**
 * Brings the timer in line with the current state. Call it after any change to `onScreen`; the
 * listeners call it for focus, visibility and reduced motion.
 */
function adjustClock(): void {
  const root = document.documentElement
  const isSeen = onScreen.size > 0 && !root.hasAttribute('data-app-hidden')
  const isStill = surroundings?.reducedMotion.matches ?? false
  const tick = root.hasAttribute('data-app-unfocused') ? UNFOCUSED_TICK_MS : TICK_MS
  const wanted = isSeen && !isStill ? tick : 0
  // A timer with the right interval keeps running, so joining elements don't restart it. Without a
  // timer the code goes on, because reduced motion still needs its one still frame, painted for
  // time 0.
  if (timer !== undefined && wanted === interval) return

  // Captures `tick`, so a changed interval needs a new timer with a new `paint`.
  const paint = (time: number) => onScreen.forEach((painter) => painter(time, tick))
  clearInterval(timer)
  interval = wanted
  timer = wanted > 0 ? setInterval(() => paint(performance.now()), wanted) : undefined
  if (isSeen) paint(isStill ? 0 : performance.now())
}

function watchSurroundings() {
  const listeners = new AbortController()
  const { signal } = listeners
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  document.addEventListener('visibilitychange', adjustClock, { signal })
  window.addEventListener('focus', adjustClock, { signal })
  window.addEventListener('blur', adjustClock, { signal })
  reducedMotion.addEventListener('change', adjustClock, { signal })

  const viewport = new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) {
      const createPainter = observed.get(target)
      if (isIntersecting && createPainter) onScreen.set(target, createPainter())
      else onScreen.delete(target)
    }
    adjustClock()
  })

  const stop = () => {
    listeners.abort()
    viewport.disconnect()
  }
  return { reducedMotion, viewport, stop }
}

const painters: Record<Motion, (element: HTMLElement | SVGElement) => Painter> = {
  shimmer:
    ({ style }) =>
    (time) => {
      // Moves from 0% to -200% in each period. At 1100 ms, half of 2200, it is -100.0%.
      style.backgroundPositionX = `${((-200 * (time % SHIMMER_PERIOD_MS)) / SHIMMER_PERIOD_MS).toFixed(1)}%`
    },
  scan({ style }) {
    let written: string | undefined
    return (time, tick) => {
      // Rounds the time down to a whole tick. At 430 ms with a tick of 50, this gives 400 / 1600 =
      // 0.25, which puts the band at about -16.67%.
      const phase = (Math.floor((time % SCAN_PERIOD_MS) / tick) * tick) / SCAN_PERIOD_MS
      const transform = `translate3d(${(-33.333 + 66.666 * phase).toFixed(4)}%, 0, 0)`
      // Skips the write if the step hasn't changed.
      if (transform !== written) style.transform = written = transform
    }
  },
  pulse(element) {
    // Read once per painter. Paths added later aren't animated until the element gets a new one.
    const paths = element.querySelectorAll('path')
    return (time) =>
      paths.forEach(({ style }, index) => {
        // Each path lags 600 ms behind the one before, and every fourth starts over. Adding the
        // period keeps the remainder from being negative.
        const phase =
          ((time - (index % 3) * PULSE_STEP_MS + PULSE_PERIOD_MS) % PULSE_PERIOD_MS) / PULSE_PERIOD_MS
        // Rises from 0.45 to 1 at mid-period and falls back. At time 0, the second path has phase
        // 0.667 and opacity 0.817.
        style.opacity = (0.45 + 0.55 * (1 - Math.abs(1 - 2 * phase))).toFixed(3)
      })
  },
}
