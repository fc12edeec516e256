import { useEffect, useRef, useState } from 'react'
import { createViewTracker, type ViewDefinition } from '../../frame/telemetry/createViewTracker.ts'
import {
  captureAnalyticsEvent,
  configureProductAnalytics,
  flushProductAnalytics,
} from '../../frame/telemetry/productAnalytics.ts'
import { isLaneVisible, subscribeLaneVisibility, type SurfaceLane } from './laneVisibility.ts'

export function surfaceViewDefinition(surface: string, lane: SurfaceLane): ViewDefinition {
  return {
    key: `${lane}:${surface}`,
    seenEvent: 'app.surface_seen',
    durationEvent: 'app.surface_duration',
    properties: { surface, surface_lane: lane },
  }
}

type Options = {
  active?: boolean
  /**
   * Whether to end the measurement, and report the view's duration, when the view becomes inactive.
   * Otherwise, the measurement is only paused.
   */
  finishWhenInactive?: boolean
}

const useViewTracker = () => useState(() => createViewTracker({ capture: captureAnalyticsEvent }))[0]

/** Measures how long something in the main window is visible. Does nothing without the user's consent. */
export function useProductViewTracking(
  definition: ViewDefinition,
  lane: SurfaceLane,
  { active = true, finishWhenInactive = false }: Options = {},
): void {
  const tracker = useViewTracker()
  const isActive = useRef(active)

  useEffect(() => {
    isActive.current = active
    if (active) tracker.setView(definition)
    else if (finishWhenInactive) tracker.finish()
    tracker.setVisible(active && isLaneVisible(lane))
  }, [tracker, definition, lane, active, finishWhenInactive])

  useEffect(() => {
    const stop = subscribeLaneVisibility(lane, (visible) => tracker.setVisible(visible && isActive.current))
    return () => {
      stop()
      tracker.finish()
    }
  }, [tracker, lane])
}

/** Like `useProductViewTracking`, for a separate window. No settings or overlays can cover that. */
export function useWindowSurfaceTracking(surface: string, active = true): void {
  const tracker = useViewTracker()
  useEffect(() => {
    if (!configureProductAnalytics()) return
    const finish = () => {
      tracker.finish()
      void flushProductAnalytics()
    }
    const follow = () => tracker.setVisible(active && !document.hidden)
    if (active) tracker.setView(surfaceViewDefinition(surface, 'window'))
    follow()
    document.addEventListener('visibilitychange', follow)
    window.addEventListener('pagehide', finish)
    return () => {
      document.removeEventListener('visibilitychange', follow)
      window.removeEventListener('pagehide', finish)
      finish()
    }
  }, [tracker, surface, active])
}
