import { durationBucket } from './analyticsValues.ts'
import type { AnalyticsProperties } from './createProductAnalyticsClient.ts'

export type ViewDefinition = {
  /** Two definitions with the same key are the same view. */
  key: string
  seenEvent: string
  durationEvent: string
  properties: AnalyticsProperties
}

type Dependencies = {
  capture: (event: string, properties: AnalyticsProperties) => void
  now?: () => number
}

type CurrentView = {
  definition: ViewDefinition
  seen: boolean
  visibleDurationMs: number
  /** Undefined while the view is hidden. */
  visibleStartedAt: number | undefined
}

const SEEN_DELAY_MS = 1000

/** Reports a view once it has been visible for a second, and how long it was visible when it ends. */
export function createViewTracker({ capture, now = Date.now }: Dependencies) {
  let current: CurrentView | undefined
  let isVisible = false
  let seenTimer: ReturnType<typeof setTimeout> | undefined

  function armSeenTimer(): void {
    clearTimeout(seenTimer)
    if (!current || !isVisible || current.seen) return
    const view = current
    seenTimer = setTimeout(() => {
      view.seen = true
      capture(view.definition.seenEvent, view.definition.properties)
    }, SEEN_DELAY_MS)
  }

  function endStretch(view: CurrentView): void {
    if (view.visibleStartedAt !== undefined) {
      view.visibleDurationMs += Math.max(0, now() - view.visibleStartedAt)
    }
    view.visibleStartedAt = undefined
  }

  function finish(): void {
    clearTimeout(seenTimer)
    const view = current
    current = undefined
    if (!view) return
    endStretch(view)
    if (!view.seen) return
    const { durationEvent, properties } = view.definition
    capture(durationEvent, { ...properties, duration_bucket: durationBucket(view.visibleDurationMs) })
  }

  return {
    setView(definition: ViewDefinition): void {
      if (current?.definition.key === definition.key) return
      finish()
      const visibleStartedAt = isVisible ? now() : undefined
      current = { definition, seen: false, visibleDurationMs: 0, visibleStartedAt }
      armSeenTimer()
    },
    setVisible(visible: boolean): void {
      if (visible === isVisible) return
      isVisible = visible
      if (!current) return
      if (visible) {
        current.visibleStartedAt = now()
        return armSeenTimer()
      }
      clearTimeout(seenTimer)
      endStretch(current)
      // A view only counts as seen after a whole second without interruption. If it was hidden earlier, start
      // again from zero when it is visible again.
      if (!current.seen) current.visibleDurationMs = 0
    },
    finish,
  }
}

export type ViewTracker = ReturnType<typeof createViewTracker>
