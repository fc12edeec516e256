import {
  readStoredJson,
  readStoredText,
  writeStoredJson,
  writeStoredText,
} from '../../contracts/settings/storedValues.ts'
import { listStorageKeys } from '../storageKeys.ts'
import { listLayoutPaneIds, type PaneAxis, type PaneLayout, type PaneSplit } from './paneLayout.ts'

/*
 * How a split shares its room among its children is kept in the browser under the panes it holds, so an arrangement
 * that returns finds its sizes again. Sizes are percentages in the order of the children.
 */

const KEY_PREFIX = 'quorvane-pane-sizes:'
/** No id holds this character. */
const ID_SEPARATOR = '\u001F'

export function splitSizesKey(split: PaneSplit, axis: PaneAxis = split.axis): string {
  return `${KEY_PREFIX}${axis}:${listLayoutPaneIds(split).join(ID_SEPARATOR)}`
}

/** Equal shares unless sizes for this many children are stored. */
export function readSplitSizes(key: string, childCount: number): number[] {
  const stored = readStoredJson(key)
  const isFitting =
    Array.isArray(stored) &&
    stored.length === childCount &&
    stored.every((size) => typeof size === 'number' && size >= 0)
  const sizes = isFitting ? (stored as number[]) : []
  const total = sum(sizes)
  return total > 0 ? sizes.map((size) => (size * 100) / total) : equalShares(childCount)
}

export function writeSplitSizes(key: string, sizes: readonly number[]): void {
  writeStoredJson(key, sizes)
}

/** A split with the pane ids under each of its children. */
export type SplitEntry = { split: PaneSplit; children: string[][] }

export function splitEntry(split: PaneSplit): SplitEntry {
  return { split, children: split.children.map(listLayoutPaneIds) }
}

/** The sizes of a split that goes on with other children: those that stay keep their proportions. */
export function redistributeSplitSizes(before: SplitEntry, after: SplitEntry): number[] {
  const oldSizes = readSplitSizes(splitSizesKey(before.split), before.children.length)
  const count = after.children.length
  if (before.children.length === count) return oldSizes
  const inherited = matchChildren(before, after).map((index) => (index === null ? null : oldSizes[index]!))
  const share = 100 / count
  const room = 100 - share * inherited.filter((size) => size === null).length
  const total = sum(inherited.map((size) => size ?? 0))
  if (total <= 0 || room <= 0) return equalShares(count)
  return inherited.map((size) => (size === null ? share : (size * room) / total))
}

/** Hands the sizes of a tree on to the tree that follows it. */
export function carrySplitSizes(before: PaneLayout | null, after: PaneLayout | null): void {
  const oldSplits = listSplits(before).map(splitEntry)
  const carried = listSplits(after).flatMap((split) => {
    const entry = splitEntry(split)
    const origin = findOrigin(oldSplits, entry)
    return origin ? { key: splitSizesKey(split), sizes: redistributeSplitSizes(origin, entry) } : []
  })
  // All are read before the first is written: one split's new key may be the old key of another.
  for (const { key, sizes } of carried) {
    const held = readSplitSizes(key, sizes.length)
    if (sizes.some((size, index) => Math.abs(size - held[index]!) > 1e-6)) writeSplitSizes(key, sizes)
  }
}

/** Lets sizes follow panes that change their ids. */
export function renamePaneSizeKeys(newIds: ReadonlyMap<string, string>): void {
  const moved = listSizeKeys().flatMap((key) => {
    const idsStart = key.indexOf(':', KEY_PREFIX.length) + 1
    if (idsStart === 0) return []
    const ids = key.slice(idsStart).split(ID_SEPARATOR)
    const newKey = key.slice(0, idsStart) + ids.map((id) => newIds.get(id) ?? id).join(ID_SEPARATOR)
    const value = readStoredText(key)
    return newKey === key || value === null ? [] : { key, newKey, value }
  })
  // When two panes exchange their ids, the new key of one split can be the old key of another.
  for (const { key } of moved) removeStoredKey(key)
  for (const { newKey, value } of moved) writeStoredText(newKey, value)
}

/** The split that this one continues: of the same direction, with at least two children in common. */
function findOrigin(oldSplits: readonly SplitEntry[], entry: SplitEntry): SplitEntry | undefined {
  let origin: SplitEntry | undefined
  let most = 1
  for (const candidate of oldSplits) {
    if (candidate.split.axis !== entry.split.axis) continue
    const common = matchChildren(candidate, entry).filter((index) => index !== null).length
    if (common > most) {
      most = common
      origin = candidate
    }
  }
  return origin
}

/** For each new child the old one that shares the most panes with it. No old child is taken twice. */
function matchChildren(before: SplitEntry, after: SplitEntry): (number | null)[] {
  const taken = new Set<number>()
  return after.children.map((paneIds) => {
    let match: number | null = null
    let most = 0
    for (const [index, oldPaneIds] of before.children.entries()) {
      const shared = taken.has(index) ? 0 : oldPaneIds.filter((id) => paneIds.includes(id)).length
      if (shared > most) {
        most = shared
        match = index
      }
    }
    if (match !== null) taken.add(match)
    return match
  })
}

function listSplits(layout: PaneLayout | null): PaneSplit[] {
  return layout?.kind === 'split' ? [layout, ...layout.children.flatMap(listSplits)] : []
}

function equalShares(count: number): number[] {
  return Array.from({ length: count }, () => 100 / count)
}

function sum(sizes: readonly number[]): number {
  return sizes.reduce((total, size) => total + size, 0)
}

function listSizeKeys(): string[] {
  try {
    return listStorageKeys(globalThis.localStorage, KEY_PREFIX)
  } catch {
    return [] // Without storage there are no sizes to rename.
  }
}

function removeStoredKey(key: string): void {
  try {
    globalThis.localStorage.removeItem(key)
  } catch {
    // The list came from this storage; if it is gone by now, so are the sizes.
  }
}
