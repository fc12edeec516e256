import { useSyncExternalStore } from 'react'

/** Where a sheet stands among those that are open. */
export interface SheetLevel {
  /** Another sheet was opened from this one and covers it. */
  isCovered: boolean
  /** Opened from another sheet. */
  isNested: boolean
}

let openSheets: readonly string[] = []
const listeners = new Set<() => void>()

function replaceStack(next: readonly string[]) {
  openSheets = next
  for (const listener of listeners) listener()
}

/** Puts a sheet on top of all others. Returns its removal. */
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

/** How to close the sheets that are open, the top one last. One that leaves already is none of them. */
let closers: readonly (() => void)[] = []
const closerListeners = new Set<() => void>()

function replaceClosers(next: readonly (() => void)[]) {
  closers = next
  for (const listener of closerListeners) listener()
}

/** For the way back of a phone, which closes what lies on top before it leaves a screen. */
export const openSheetsOnTop = {
  add(close: () => void): () => void {
    replaceClosers([...closers, close])
    return () => {
      if (closers.includes(close)) replaceClosers(closers.filter((other) => other !== close))
    }
  },
  areThere: () => closers.length > 0,
  closeTop(): void {
    const close = closers.at(-1)
    replaceClosers(closers.slice(0, -1))
    close?.()
  },
  subscribe(listener: () => void): () => void {
    closerListeners.add(listener)
    return () => void closerListeners.delete(listener)
  },
}
