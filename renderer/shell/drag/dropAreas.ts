import type { PanelDockIndicator, PanelDockZone } from './dragData.ts'
import { containsPoint, dockPlacementAt, type Point } from './resolveDrop.ts'

/*
 * Areas in which only the pointer's position decides about a drop, whatever drop target the drag library
 * reports.
 */

const dockZones = new Map<string, { zone: PanelDockZone; element: Element }>()
let mainPanel: Element | null = null

export function registerPanelDockZone(id: string, zone: PanelDockZone, element: Element | null): void {
  if (element) dockZones.set(id, { zone, element })
  else dockZones.delete(id)
}

export function setMainPanelDropElement(element: Element | null): void {
  mainPanel = element
}

export function findPanelDock(point: Point): PanelDockIndicator | null {
  for (const { zone, element } of dockZones.values()) {
    // Skip closed panels. Their content stays at full size, hidden behind the edge of the window.
    const placement =
      !element.closest('[inert], [data-covered]') &&
      dockPlacementAt(zone, element.getBoundingClientRect(), point)
    if (placement) return { zone, placement }
  }
  return null
}

export function isOverMainPanel(point: Point): boolean {
  return mainPanel !== null && containsPoint(mainPanel.getBoundingClientRect(), point)
}
