import {
  readStoredJson,
  readStoredText,
  writeStoredJson,
  writeStoredText,
} from '../../contracts/settings/storedValues.ts'
import { listStorageKeys } from '../storageKeys.ts'
import { listLayoutPaneIds, type PaneAxis, type PaneLayout, type PaneSplit } from './paneLayout.ts'

/*
 * The sizes of a split's children are stored in the browser under the ids of its panes, so that an
 * arrangement gets its sizes back when it returns. Sizes are percentages, in the order of the children.
 */

const KEY_PREFIX = 'quorvane-pane-sizes:'
/** A character that no id contains. */
const ID_SEPARATOR = '\u001F'

export function splitSizesKey(split: PaneSplit, axis: PaneAxis = split.axis): string {
  return `${KEY_PREFIX}${axis}:${listLayoutPaneIds(split).join(ID_SEPARATOR)}`
}

/** Returns equal sizes unless some are stored for this number of children. */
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

/**
 * Returns the sizes of a split after its children have changed. The remaining children keep their
 * proportions.
 */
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

/** When the layout changes, gives the panes that stay next to each other the same proportions as before. */
export function carrySplitSizes(before: PaneLayout | null, after: PaneLayout | null): void {
  const oldSplits = listSplits(before).map(splitEntry)
  const carried = listSplits(after).flatMap((split) => {
    const entry = splitEntry(split)
    const origin = findOrigin(oldSplits, entry)
    return origin ? { key: splitSizesKey(split), sizes: redistributeSplitSizes(origin, entry) } : []
  })
  // Read all sizes before writing the first, because one split's new key may be another's old key.
  for (const { key, sizes } of carried) {
    const held = readSplitSizes(key, sizes.length)
    if (sizes.some((size, index) => Math.abs(size - held[index]!) > 1e-6)) writeSplitSizes(key, sizes)
  }
}

export function renamePaneSizeKeys(newIds: ReadonlyMap<string, string>): void {
  const moved = listSizeKeys().flatMap((key) => {
    const idsStart = key.indexOf(':', KEY_PREFIX.length) + 1
    if (idsStart === 0) return []
    const ids = key.slice(idsStart).split(ID_SEPARATOR)
    const newKey = key.slice(0, idsStart) + ids.map((id) => newIds.get(id) ?? id).join(ID_SEPARATOR)
    const value = readStoredText(key)
    return newKey === key || value === null ? [] : { key, newKey, value }
  })
  // Remove all old keys first: when two panes swap their ids, one split's new key can be another's old key.
  for (const { key } of moved) removeStoredKey(key)
  for (const { newKey, value } of moved) writeStoredText(newKey, value)
}

/**
 * Finds the split of the former layout that `entry` continues: the one on the same axis with the most
 * children in common, but at least two.
 */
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

/**
 * For each child of the new split, finds the child of the old split that shares the most panes with it. Each
 * old child is used only once.
 */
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
    // The browser blocks its storage, so the old sizes can't be read later either.
  }
}
