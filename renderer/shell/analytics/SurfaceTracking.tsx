/*
 * Feeds the visibility of surfaces to analytics from components that draw nothing.
 * `OverlayTracking` turns the panel and editor stores into one flag per overlay, and each
 * `TrackedSurface` passes its flag to `useProductViewTracking`.
 */
import { useMemo } from 'react'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { isPullRequestsOverlayOpen } from '../../state/panels/overlays.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import type { SurfaceLane } from './laneVisibility.ts'
import { surfaceViewDefinition, useProductViewTracking } from './useProductViewTracking.ts'

type Props = { surface: string; lane: SurfaceLane; active: boolean }

/**
 * Renders nothing. Measures for analytics how long a panel, overlay or other part of the window is visible.
 */
export function TrackedSurface({ surface, lane, active }: Props) {
  // The tracking effect depends on this object, so a new one on each render would run it every
  // time.
  const definition = useMemo(() => surfaceViewDefinition(surface, lane), [surface, lane])
  useProductViewTracking(definition, lane, { active, finishWhenInactive: true })
  return null
}

/** Measures for analytics how long each overlay covers the main window. */
export function OverlayTracking() {
  const hasPullRequests = usePanelStore(isPullRequestsOverlayOpen)
  const hasGitReview = usePanelStore((panels) => panels.gitOverlayOpen)
  const hasBrowser = usePanelStore((panels) => panels.browserOverlayOpen)
  const isMaximized = usePanelStore((panels) => panels.browserOverlayMaximized)
  const editorMode = useFileEditorStore((editor) => editor.overlayMode)
  // Closed overlays stay in the list, so that their tracker sees the flag turn false and finishes.
  // An open, maximized browser counts as `browser_fullscreen` only, never also as
  // `browser_drawer`.
  const surfaces = {
    pull_request_review: hasPullRequests,
    git_review: hasGitReview,
    browser_fullscreen: hasBrowser && isMaximized,
    browser_drawer: hasBrowser && !isMaximized,
    editor_modal: editorMode === 'modal',
    editor_fullscreen: editorMode === 'fullscreen',
  }
  return Object.entries(surfaces).map(([surface, active]) => (
    <TrackedSurface key={surface} surface={surface} lane="overlay" active={active} />
  ))
}
