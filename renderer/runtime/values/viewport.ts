import { useSyncExternalStore } from 'react'

/*
 * One narrow layout for phones and narrow windows, told to the styles by attributes of the root element.
 * A page script sets them before the first paint; from then on they are kept here.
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

/** The window entry calls this first, before it asks which host it has. */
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

/** Fingers and no mouse. */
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
 * Keeps the layout, also when a phone is turned or a window gets narrow: the other one has components of its own, and
 * what was typed into those of this one would be gone. Returns the end of that.
 */
export function holdLayout(): () => void {
  holds++
  return () => {
    holds--
    // Not at once: a form may let go only to take hold again.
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

/** Listens once; again only after the media query facility itself was replaced. */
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
    // Some phones report a resize of the visual viewport only.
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

/** The shell's small helper windows are narrow by design; phone pages make no sense there. */
function allowsCompactLayout(): boolean {
  const windowKind = globalThis.quorvaneHost?.windowKind
  return windowKind === undefined || windowKind === 'main'
}
