import { traceKeyboard } from './useKeyboardOffset.ts'

/*
 * While the keyboard opens and closes, phones scroll the page and every container around an input, at
 * unpredictable times. The lock restores the positions repeatedly, also for half a second after it ends.
 */

type Lock = { top: number; containers: Map<Element, number>; listening: AbortController }

const CORRECTION_DELAYS_MS = [0, 16, 50, 150, 300, 500]

let lock: Lock | undefined
let timers: ReturnType<typeof setTimeout>[] = []

/**
 * Keeps the page and the containers of an element in place while the on-screen keyboard opens. Call it before
 * the element takes the focus.
 */
export function lockScrollForKeyboard(element: Element | null | undefined): void {
  lock ??= beginLock()
  for (
    let parent = element?.parentElement;
    parent && parent !== document.body;
    parent = parent.parentElement
  ) {
    const scrolls = parent.scrollTop !== 0 || /auto|scroll|overlay/.test(getComputedStyle(parent).overflowY)
    if (scrolls) lock.containers.set(parent, parent.scrollTop)
  }
  runCorrections(lock)
}

export function unlockScrollForKeyboard(): void {
  if (!lock) return
  lock.listening.abort()
  runCorrections(lock)
  lock = undefined
}

function beginLock(): Lock {
  const { scrollTop, scrollHeight, clientHeight } = document.scrollingElement ?? document.documentElement
  const top = scrollHeight > clientHeight + 1 ? scrollTop : 0
  const begun: Lock = { top, containers: new Map(), listening: new AbortController() }
  const options = { passive: true, signal: begun.listening.signal }
  const pass = () => correct(begun)
  window.addEventListener('scroll', pass, options)
  window.visualViewport?.addEventListener('resize', pass, options)
  window.visualViewport?.addEventListener('scroll', pass, options)
  return begun
}

function runCorrections(held: Lock): void {
  timers.forEach(clearTimeout)
  correct(held)
  timers = CORRECTION_DELAYS_MS.map((delay) => setTimeout(correct, delay, held))
}

function correct({ top, containers }: Lock): void {
  if (window.scrollX !== 0 || window.scrollY !== top) {
    traceKeyboard('scroll-lock-correct', { from: window.scrollY, to: top })
    window.scrollTo(0, top)
  }
  const wanted = [[document.documentElement, top] as const, [document.body, top] as const, ...containers]
  for (const [element, scrollTop] of wanted) {
    if (element.scrollTop !== scrollTop) element.scrollTop = scrollTop
  }
}
