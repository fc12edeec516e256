/*
 * Condenses runs of steps for display, in three ways that all rely on `activityCategory`. One
 * counts the steps per category, one tells whether a whole run edits a single file, and one folds
 * neighbouring edits of the same file into one entry. Files are compared by `editKey`, which
 * ignores different spellings of a path, and line totals come from `totalLines`, which gives a sum
 * only if every edit has known counts. Thoughts never separate edits of one file, nor count as
 * edits.
 */
import { msg, t } from '../../../../frame/text/t.ts'
import type { RuntimeItem } from '../../items/types.ts'
import { editLineStats, type LineStats } from '../diffs/lineStats.ts'
import { ACTIVITY_CATEGORIES, activityCategory, type ActivityCategory } from './activityCategory.ts'
import { editedPath, pathKey } from './editedPath.ts'
import type { ToolIcon } from './toolTitle.ts'

export type ActivitySection = {
  category: ActivityCategory
  count: number
  /** In the singular or plural, to match the count that is shown before it. */
  label: string
  icon: ToolIcon
  /** Set only for edits, and only if the changed lines of all of them are known. */
  diffSummary?: LineStats
  /**
   * True if at least one step has a state other than 'completed', whichever state that is.
   */
  hasRunning: boolean
}

/**
 * `count` is the number of edits, without the thoughts between them. `path` is spelled as in the
 * first edit.
 */
export type SameFileEdits = { count: number; path: string; diffSummary?: LineStats }

const icons: Readonly<Record<ActivityCategory, ToolIcon>> = {
  edited: 'edit',
  executed: 'terminal',
  searched: 'search',
  viewed: 'file',
  mcp: 'mcp',
  thought: 'plan',
  other: 'plan',
}

/** Summarizes a run of steps, as in "4 reads · 2 edits". */
export function summarizeActivityCategories(items: readonly RuntimeItem[]): ActivitySection[] {
  // Kept parallel to `items`, so the filter below can look up a category by index without working
  // it out again for each section.
  const categories = items.map(activityCategory)
  // Sections are created in order of importance. The sort below is stable, so categories with
  // equal counts keep that order.
  return ACTIVITY_CATEGORIES.flatMap((category): ActivitySection[] => {
    const members = items.filter((_item, index) => categories[index] === category)
    if (members.length === 0) return []
    const diffSummary = category === 'edited' ? totalLines(members) : undefined
    return [
      {
        category,
        count: members.length,
        label: categoryLabel(category, members.length),
        icon: icons[category],
        ...(diffSummary && { diffSummary }),
        hasRunning: members.some(({ state }) => state !== 'completed'),
      },
    ]
  }).sort((a, b) => b.count - a.count)
}

/**
 * `editOnly`: whether the steps do nothing but edit files. `sameFile` is set if there are several edits, all
 * of the same file.
 */
export function editOnlySummary(items: readonly RuntimeItem[]): {
  editOnly: boolean
  sameFile: SameFileEdits | null
} {
  const edits = items.filter((item) => activityCategory(item) !== 'thought')
  // The length check is needed because `every` is true for an empty list, and a run of thoughts
  // alone would otherwise pass as edits.
  const editOnly = edits.length > 0 && edits.every((item) => activityCategory(item) === 'edited')
  const [first] = edits
  const key = editOnly && first ? editKey(first) : undefined
  // Unknown files also have equal keys, namely undefined, so a known key is required before the
  // keys are compared.
  const isSameFile = key !== undefined && edits.length > 1 && edits.every((item) => editKey(item) === key)
  return { editOnly, sameFile: isSameFile ? sameFileSummary(edits) : null }
}

export type FoldedEntry =
  | { kind: 'item'; item: RuntimeItem }
  | { kind: 'same-file-edits'; items: RuntimeItem[]; summary: SameFileEdits }

/** Groups consecutive edits of one file, including reasoning between them. */
export function groupSameFileEdits(items: readonly RuntimeItem[]): FoldedEntry[] {
  const entries: FoldedEntry[] = []
  for (let start = 0; start < items.length;) {
    const key = editKey(items[start]!)
    let end = start + 1
    // Looks ahead past thoughts, but moves `end` only when another edit of the same file is found.
    // For edit a, thought, edit a, thought, edit b, `end` becomes 3, and the second thought starts
    // the next round. A step without a key never enters the loop and stays alone.
    for (let next = end; key !== undefined && next < items.length; next++) {
      const item = items[next]!
      if (editKey(item) === key) end = next + 1
      else if (activityCategory(item) !== 'thought') break
    }
    const run = items.slice(start, end)
    // A run longer than one item starts and ends with an edit, so this list has at least two
    // members whenever `sameFileSummary` is called.
    const edits = run.filter((item) => activityCategory(item) !== 'thought')
    entries.push(
      run.length === 1
        ? { kind: 'item', item: run[0]! }
        : { kind: 'same-file-edits', items: run, summary: sameFileSummary(edits) },
    )
    start = end
  }
  return entries
}

/**
 * Requires at least one edit, and the first must have a known path. Both callers ensure this by
 * comparing defined keys first.
 */
function sameFileSummary(edits: readonly RuntimeItem[]): SameFileEdits {
  const diffSummary = totalLines(edits)
  return {
    count: edits.length,
    path: editedPath(edits[0]!.payload)!,
    ...(diffSummary && { diffSummary }),
  }
}

/**
 * Returns a key for the file that the item edits. Undefined if the file is unknown, or if there are several.
 */
function editKey(item: RuntimeItem): string | undefined {
  // The mere presence of `fileCount` rules out a key, whatever its value.
  const isOfOne = activityCategory(item) === 'edited' && item.payload.fileCount === undefined
  const path = isOfOne ? editedPath(item.payload) : undefined
  return path && pathKey(path)
}

/**
 * Gives up at the first edit without known counts, because a partial sum would look like the full
 * total.
 */
function totalLines(edits: readonly RuntimeItem[]): LineStats | undefined {
  const total = { added: 0, removed: 0 }
  for (const { payload } of edits) {
    const stats = editLineStats(payload)
    if (!stats) return undefined
    total.added += stats.added
    total.removed += stats.removed
  }
  return total
}

/**
 * The count only selects singular or plural. The label does not contain the number, which is shown
 * separately before it.
 */
function categoryLabel(category: ActivityCategory, count: number): string {
  switch (category) {
    case 'edited':
      return t(msg('{count, plural, one {edit} other {edits}}', 'stands after its number'), { count })
    case 'executed':
      return t(msg('{count, plural, one {command} other {commands}}', 'stands after its number'), { count })
    case 'searched':
      return t(msg('{count, plural, one {search} other {searches}}', 'stands after its number'), { count })
    case 'viewed':
      return t(msg('{count, plural, one {read} other {reads}}', 'stands after its number'), { count })
    case 'mcp':
      return t(msg('{count, plural, one {MCP call} other {MCP calls}}', 'stands after its number'), { count })
    case 'thought':
      return t(msg('{count, plural, one {thought} other {thoughts}}', 'stands after its number'), { count })
    case 'other':
      return t(msg('{count, plural, one {other step} other {other steps}}', 'stands after its number'), {
        count,
      })
  }
}
