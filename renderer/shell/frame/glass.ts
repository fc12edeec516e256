import { type RefObject, useEffect, useSyncExternalStore } from 'react'

const SURFACE = '[data-overlay-surface]'
const sidebarsInOverlays = new Set<Element>()

/** Whether the window is drawn on the system's translucent material. */
export function useNativeMaterialFlag(): boolean {
  return useSyncExternalStore(
    (listener) => watchAttribute([document.documentElement], 'data-native-material', listener),
    () => document.documentElement.dataset.nativeMaterial === 'on',
  )
}

/**
 * Marks the page's root element while an overlay with a translucent sidebar is visible, such as the settings.
 * The styles then hide the workspace, which would otherwise be visible through the sidebar.
 */
export function useGlassOverlayTracking(sidebarRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const sidebar = sidebarRef.current
    if (!sidebar) return
    const surfaces = [...document.querySelectorAll(SURFACE)].filter((surface) => surface.contains(sidebar))
    if (surfaces.length === 0) return
    const update = () =>
      mark(
        sidebar,
        surfaces.some((surface) => surface.hasAttribute('data-overlay-visible')),
      )
    update()
    const stop = watchAttribute(surfaces, 'data-overlay-visible', update)
    return () => {
      stop()
      mark(sidebar, false)
    }
  }, [sidebarRef])
}

function mark(sidebar: Element, isVisible: boolean): void {
  if (isVisible) sidebarsInOverlays.add(sidebar)
  else sidebarsInOverlays.delete(sidebar)
  document.documentElement.toggleAttribute('data-glass-overlay-visible', sidebarsInOverlays.size > 0)
}

function watchAttribute(elements: readonly Element[], attribute: string, listener: () => void): () => void {
  const observer = new MutationObserver(listener)
  for (const element of elements) observer.observe(element, { attributeFilter: [attribute] })
  return () => observer.disconnect()
}
