export type LineDiffOperation = { kind: 'equal' | 'delete' | 'insert'; text: string }

/** Maximum number of line pairs for the exact comparison, which takes time and memory for each pair. */
const CELL_BUDGET = 1_000_000

export function lineDiff(oldLines: readonly string[], newLines: readonly string[]): LineDiffOperation[] {
  if (oldLines.length === 0 || newLines.length === 0) return replacement(oldLines, newLines)
  if ((oldLines.length + 1) * (newLines.length + 1) <= CELL_BUDGET) return lcsLineDiff(oldLines, newLines)

  const anchors = findAnchors(oldLines, newLines)
  if (anchors.length === 0) return replacement(oldLines, newLines)
  const operations: LineDiffOperation[] = []
  let [oldStart, newStart] = [0, 0]
  for (const [oldIndex, newIndex] of [...anchors, [oldLines.length, newLines.length] as const]) {
    const between = lineDiff(oldLines.slice(oldStart, oldIndex), newLines.slice(newStart, newIndex))
    for (const operation of between) operations.push(operation)
    if (oldIndex < oldLines.length) operations.push({ kind: 'equal', text: oldLines[oldIndex]! })
    oldStart = oldIndex + 1
    newStart = newIndex + 1
  }
  return operations
}

/**
 * Returns a diff that keeps as many lines as possible. If several diffs keep the same number, prefers the one
 * with deletions before insertions.
 */
export function lcsLineDiff(oldLines: readonly string[], newLines: readonly string[]): LineDiffOperation[] {
  const width = newLines.length + 1
  const common = new Uint32Array((oldLines.length + 1) * width)
  for (let i = oldLines.length - 1; i >= 0; i--) {
    for (let j = newLines.length - 1; j >= 0; j--) {
      common[i * width + j] =
        oldLines[i] === newLines[j]
          ? common[(i + 1) * width + j + 1]! + 1
          : Math.max(common[(i + 1) * width + j]!, common[i * width + j + 1]!)
    }
  }
  const operations: LineDiffOperation[] = []
  let [i, j] = [0, 0]
  while (i < oldLines.length && j < newLines.length) {
    if (oldLines[i] === newLines[j]) {
      operations.push({ kind: 'equal', text: oldLines[i]! })
      i++
      j++
    } else if (common[(i + 1) * width + j]! >= common[i * width + j + 1]!) {
      operations.push({ kind: 'delete', text: oldLines[i++]! })
    } else {
      operations.push({ kind: 'insert', text: newLines[j++]! })
    }
  }
  return [...operations, ...replacement(oldLines.slice(i), newLines.slice(j))]
}

function replacement(oldLines: readonly string[], newLines: readonly string[]): LineDiffOperation[] {
  return [
    ...oldLines.map((text) => ({ kind: 'delete' as const, text })),
    ...newLines.map((text) => ({ kind: 'insert' as const, text })),
  ]
}

type Anchor = readonly [oldIndex: number, newIndex: number]

/**
 * Finds lines that are certainly the same: those at both ends, and those that occur exactly once on each side
 * in the same order.
 */
function findAnchors(oldLines: readonly string[], newLines: readonly string[]): Anchor[] {
  const shorter = Math.min(oldLines.length, newLines.length)
  let start = 0
  while (start < shorter && oldLines[start] === newLines[start]) start++
  let end = 0
  while (end < shorter - start && oldLines.at(-1 - end) === newLines.at(-1 - end)) end++

  const oldPlaces = placesOfSingleLines(oldLines, start, oldLines.length - end)
  const newPlaces = placesOfSingleLines(newLines, start, newLines.length - end)
  const pairs = [...oldPlaces].flatMap(([line, oldIndex]): Anchor[] => {
    const newIndex = newPlaces.get(line)
    return newIndex === undefined ? [] : [[oldIndex, newIndex]]
  })
  return [
    ...Array.from({ length: start }, (_, index): Anchor => [index, index]),
    ...longestIncreasing(pairs),
    ...Array.from({ length: end }, (_, index): Anchor => [
      oldLines.length - end + index,
      newLines.length - end + index,
    ]),
  ]
}

function placesOfSingleLines(lines: readonly string[], start: number, end: number): Map<string, number> {
  const places = new Map<string, number>()
  const repeated = new Set<string>()
  for (let index = start; index < end; index++) {
    const line = lines[index]!
    if (places.has(line)) repeated.add(line)
    places.set(line, index)
  }
  for (const line of repeated) places.delete(line)
  return places
}

/**
 * Each pair has the old and the new index of a line, and `pairs` is sorted by the old one. Returns the
 * longest selection in which the new indexes increase as well.
 */
function longestIncreasing(pairs: readonly Anchor[]): Anchor[] {
  // `ends[n]` is the last pair of the best selection of n + 1 pairs: the selection that ends with the lowest
  // new index. `previous` has the pair that comes before each pair in its selection.
  const ends: number[] = []
  const previous: number[] = []
  for (const [position, [, newIndex]] of pairs.entries()) {
    let [low, high] = [0, ends.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (pairs[ends[middle]!]![1] < newIndex) low = middle + 1
      else high = middle
    }
    previous[position] = ends[low - 1] ?? -1
    ends[low] = position
  }
  const chosen: Anchor[] = []
  for (let position = ends.at(-1) ?? -1; position >= 0; position = previous[position]!) {
    chosen.push(pairs[position]!)
  }
  return chosen.reverse()
}
