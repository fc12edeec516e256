import { useSyncExternalStore } from 'react'

/** A sheet's place in the stack of open sheets. */
export interface SheetLevel {
  /** Whether another sheet was opened from this one and covers it. */
  isCovered: boolean
  /** Whether this sheet was opened from another one. */
  isNested: boolean
}

let openSheets: readonly string[] = []
const listeners = new Set<() => void>()

function replaceStack(next: readonly string[]) {
  openSheets = next
  for (const listener of listeners) listener()
}

/** Puts a sheet on top of the stack. Returns a function that removes it. */
export function openSheetLevel(id: string): () => void {
  replaceStack([...openSheets.filter((other) => other !== id), id])
  return () => {
    if (openSheets.includes(id)) replaceStack(openSheets.filter((other) => other !== id))
  }
}

const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function useSheetLevel(id: string): SheetLevel {
  const place = useSyncExternalStore(subscribe, () => placeOf(id))
  return {
    isCovered: place === 'first' || place === 'middle',
    isNested: place === 'middle' || place === 'top',
  }
}

function placeOf(id: string): 'only' | 'first' | 'middle' | 'top' {
  const index = openSheets.indexOf(id)
  const isLast = index === openSheets.length - 1
  if (index <= 0) return index < 0 || isLast ? 'only' : 'first'
  return isLast ? 'top' : 'middle'
}
