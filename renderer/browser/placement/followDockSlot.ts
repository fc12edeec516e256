import { useBrowserDockStore } from '../stores/useBrowserDockStore.ts'

/** A z-index above a side panel that floats over the panes, but below a floating sidebar. */
const ABOVE_FLOATING_PANEL = '34'

/**
 * Keeps the browser positioned over the element that reserves its space in a panel. During a transition of
 * the panel, it is updated on each frame. Returns a function that stops this.
 */
export function followDockSlot(wrapper: HTMLElement): () => void {
  let frame = 0
  let written = ''
  let leaveSlot = () => {}

  const request = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      measure()
      if (isMoving(useBrowserDockStore.getState().slotEl)) request()
    })
  }

  function measure() {
    const slot = useBrowserDockStore.getState().slotEl
    if (!slot) return
    const panel = slot.closest('[data-quorvane-panel]')
    const isFloating = panel !== null && getComputedStyle(panel).position === 'fixed'
    wrapper.style.zIndex = isFloating ? ABOVE_FLOATING_PANEL : ''
    const { top, left, width, height } = slot.getBoundingClientRect()
    const place = [top, left, width, height].join()
    if (place === written) return
    written = place
    const px = (value: number) => `${value}px`
    Object.assign(wrapper.style, {
      top: px(top),
      left: px(left),
      width: px(width),
      height: px(height),
      right: 'auto',
      bottom: 'auto',
      maxWidth: 'none',
    })
  }

  function enterSlot(slot: HTMLElement | null) {
    leaveSlot()
    cancelAnimationFrame(frame)
    frame = 0
    if (!slot) return
    const panel = slot.closest('[data-quorvane-panel]')
    const sizes = new ResizeObserver(request)
    sizes.observe(slot)
    const listening = new AbortController()
    panel?.addEventListener('transitionrun', request, { signal: listening.signal })
    leaveSlot = () => {
      sizes.disconnect()
      listening.abort()
    }
    measure()
    // Start to update the browser's position now, because a transition of the panel may already be running.
    request()
  }

  enterSlot(useBrowserDockStore.getState().slotEl)
  const unsubscribe = useBrowserDockStore.subscribe(({ slotEl }, previous) => {
    if (slotEl !== previous.slotEl) enterSlot(slotEl)
  })
  addEventListener('resize', request)
  return () => {
    unsubscribe()
    removeEventListener('resize', request)
    leaveSlot()
    cancelAnimationFrame(frame)
  }
}

/** Whether a transition is currently moving the part of the panel that shows the browser. */
function isMoving(slot: HTMLElement | null): boolean {
  for (let element: Element | null = slot; element; element = element.parentElement) {
    if (element.getAnimations().some(({ playState }) => playState === 'running')) return true
  }
  return false
}
