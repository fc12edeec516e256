import { useSyncExternalStore } from 'react'

/*
 * Phones and narrow windows share one compact layout, which styles detect by attributes of the root element.
 * A script in the page sets these attributes before the first paint; this module keeps them up to date.
 */

const COMPACT_QUERY = '(max-width: 767px)'
const COARSE_QUERY = '(hover: none), (pointer: coarse)'

interface ViewportEnvironment {
  compact: boolean
  coarse: boolean
  compactQuery?: MediaQueryList
  coarseQuery?: MediaQueryList
  matchMediaSource?: typeof window.matchMedia
  cleanupObservers?: () => void
  handleEnvironmentChange: () => void
  subscribers: Set<() => void>
}

const environment: ViewportEnvironment = {
  compact: false,
  coarse: false,
  handleEnvironmentChange: () => refreshViewportAttributes(),
  subscribers: new Set(),
}

/**
 * Sets the attributes by which styles detect the layout. Call this first in a window's entry module, so that
 * the layout is right while the window still connects to its host.
 */
export function initializeClientSurface(): void {
  refreshViewportAttributes()
}

export function isCompactLayout(): boolean {
  if (!environment.compactQuery) refreshViewportAttributes()
  return environment.compact
}

export function useCompactLayout(): boolean {
  return useSyncExternalStore(subscribeCompactLayout, isCompactLayout, isCompactLayout)
}

/** Whether the device has a touch screen and no mouse. */
export function useCoarseInput(): boolean {
  return useSyncExternalStore(subscribeCompactLayout, isCoarseInput, isCoarseInput)
}

export function isCoarseInput(): boolean {
  if (!environment.coarseQuery) refreshViewportAttributes()
  return environment.coarse
}

export function subscribeCompactLayout(listener: () => void): () => void {
  environment.subscribers.add(listener)
  return () => environment.subscribers.delete(listener)
}

let holds = 0

/**
 * Prevents the layout from changing when a phone is rotated or a window resized. The other layout has its own
 * components, so text typed into the current ones would be lost. Returns a function that allows changes
 * again.
 */
export function holdLayout(): () => void {
  holds++
  return () => {
    holds--
    // Wait a moment before changing the layout, because a form that replaces this one may call `holdLayout`
    // right afterwards.
    queueMicrotask(refreshViewportAttributes)
  }
}

export function refreshViewportAttributes(): void {
  observeViewportEnvironment()
  const isNarrow = allowsCompactLayout() && environment.compactQuery?.matches === true
  const compact = holds > 0 ? environment.compact : isNarrow
  const coarse = environment.coarseQuery?.matches === true
  const hasChanged = compact !== environment.compact || coarse !== environment.coarse
  environment.compact = compact
  environment.coarse = coarse
  if (typeof document !== 'undefined') {
    document.documentElement.toggleAttribute('data-compact-layout', compact)
    document.documentElement.toggleAttribute('data-coarse-input', coarse)
  }
  if (hasChanged) for (const listener of new Set(environment.subscribers)) listener()
}

/**
 * Adds the listeners that detect changes of the layout. Later calls do nothing, unless `matchMedia` was
 * replaced since then, as tests do.
 */
export function observeViewportEnvironment(): void {
  if (typeof window === 'undefined' || typeof window.matchMedia !== 'function') return
  if (environment.cleanupObservers && environment.matchMediaSource === window.matchMedia) return
  environment.cleanupObservers?.()

  const compactQuery = window.matchMedia(COMPACT_QUERY)
  const coarseQuery = window.matchMedia(COARSE_QUERY)
  const onChange = environment.handleEnvironmentChange
  const onVisibilityChange = () => {
    if (document.visibilityState === 'visible') onChange()
  }
  const listeners: [EventTarget | null | undefined, string, () => void][] = [
    [compactQuery, 'change', onChange],
    [coarseQuery, 'change', onChange],
    [window, 'resize', onChange],
    [window, 'orientationchange', onChange],
    [window, 'pageshow', onChange],
    // Some phones only report a resize of the visual viewport.
    [window.visualViewport, 'resize', onChange],
    [document, 'visibilitychange', onVisibilityChange],
  ]
  for (const [target, event, listener] of listeners) target?.addEventListener(event, listener)
  Object.assign(environment, {
    compactQuery,
    coarseQuery,
    matchMediaSource: window.matchMedia,
    cleanupObservers: () => {
      for (const [target, event, listener] of listeners) target?.removeEventListener(event, listener)
    },
  })
}

/**
 * Whether this window may use the compact layout. The desktop app's small helper windows may not, because
 * they are narrow by design.
 */
function allowsCompactLayout(): boolean {
  const windowKind = globalThis.quorvaneHost?.windowKind
  return windowKind === undefined || windowKind === 'main'
}
