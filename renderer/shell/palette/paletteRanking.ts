/*
 * Turns threads and commands into scored palette rows, and builds the visible sections from the
 * ranked rows of every category. The ranking functions drop what can't be shown, score the rest
 * against the query and sort it. `buildPaletteSections` then relies on that order: it only cuts
 * each list and compares the first rows, so its input must already be sorted with the best row
 * first.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import {
  type CommandRegistryEntry,
  commandText,
  isScriptActionCommand,
  isSlashCommand,
} from '../commands/command.ts'
import { type PreparedSearchQuery, scoreSearchFields } from '../search/searchMatching.ts'
import {
  CATEGORY_RESULT_LIMIT,
  type PaletteCategory,
  type PaletteResult,
  type PaletteResultOf,
  type PaletteScope,
  type PaletteSection,
  scopeCovers,
} from './paletteResults.ts'

export function rankPaletteThreads(
  threads: readonly Thread[],
  projects: ReadonlyMap<string, Project>,
  query: PreparedSearchQuery,
): PaletteResultOf<'thread'>[] {
  const rows: PaletteResultOf<'thread'>[] = []
  for (const thread of threads) {
    const project = projects.get(thread.projectId)
    // A row needs its project for display, so a thread whose project isn't in the map is left out.
    if (thread.archived || !project) continue
    const fields = [
      { text: thread.title, fuzzy: true },
      { text: project.name, weight: 0.4 },
      { text: thread.worktreeBranch, weight: 0.4 },
      { text: thread.worktreePath, weight: 0.3 },
      { text: thread.agentKind, weight: 0.3 },
    ]
    const score = scoreSearchFields(fields, query)
    // Null means no match. A score of 0 is a match and must stay, so don't test for a falsy score.
    if (score !== null) rows.push({ kind: 'thread', key: `thread:${thread.id}`, score, thread, project })
  }
  // The star and the date only break ties. A starred thread with a lower score stays below a
  // better match.
  return rows.sort((a, b) => b.score - a.score || byStarThenRecency(a.thread, b.thread))
}

function byStarThenRecency(a: Thread, b: Thread): number {
  const byStar = Number(b.starred ?? false) - Number(a.starred ?? false)
  // Dates are compared as text, which works while they share one format. For `a` of `2026-03-02`
  // and `b` of `2026-03-05`, the result is 1 - 0 = 1, so `b` comes first.
  return byStar || Number(b.updatedAt > a.updatedAt) - Number(b.updatedAt < a.updatedAt)
}

/** Commands with equal scores keep the order of the registry. */
export function rankPaletteCommands(
  commands: readonly CommandRegistryEntry[],
  query: PreparedSearchQuery,
  kind: 'command' | 'action',
): PaletteResult[] {
  // The last condition puts each visible command in exactly one of the two kinds, so calling this
  // once for each kind gives no duplicates.
  return commands
    .filter(
      (command) => command.showInPalette !== false && isScriptActionCommand(command) === (kind === 'action'),
    )
    .flatMap((command) => {
      const title = commandText(command.title)
      const group = commandText(command.group)
      const subtitle = commandText(command.subtitle ?? '')
      const fields = [
        { text: title, fuzzy: true },
        { text: group, weight: 0.3 },
        { text: subtitle, weight: 0.4 },
        { text: command.keywords?.join(' '), weight: 0.4 },
        { text: command.id, weight: 0.3 },
      ]
      // For slash commands, only the title counts. Their long descriptions contain most words, and Enter
      // would send one to the agent by mistake.
      const score = scoreSearchFields(isSlashCommand(command) ? [{ text: title }] : fields, query)
      // The empty array makes `flatMap` drop a command that doesn't match. A command without a
      // subtitle shows its group instead.
      return score === null
        ? []
        : { kind, key: `${kind}:${command.id}`, score, command, title, subtitle: subtitle || group }
    })
    .sort((a, b) => b.score - a.score)
}

/** How many rows each section shows in a search of everything. Sections with equal scores keep this order. */
const PALETTE_SECTION_CAPS: readonly [PaletteCategory, number][] = [
  ['messages', 5],
  ['threads', 5],
  ['actions', 4],
  ['commands', 5],
  ['settings', 5],
  ['files', 8],
]

/** Returns the sections that have results. The one with the best first row comes first. */
export function buildPaletteSections(
  scope: PaletteScope,
  ranked: Record<PaletteCategory, readonly PaletteResult[]>,
): PaletteSection[] {
  // Empty categories go first, so each section below has at least one row for the final sort to
  // read.
  return PALETTE_SECTION_CAPS.filter(
    ([category]) => scopeCovers(scope, category) && ranked[category].length > 0,
  )
    .map(([category, cap]) => {
      // Counted before the cut. With 12 files, 'all' shows 8 and a 'more' row, while 'files' shows
      // all 12. In both cases, `total` is 12.
      const total = ranked[category].length
      const results = ranked[category].slice(0, scope === 'all' ? cap : CATEGORY_RESULT_LIMIT)
      // `slice` made a new array, so this doesn't change the ranked list. The row is added last
      // and its score of 0 has no effect, because sections are compared by their first row.
      if (scope === 'all' && total > cap)
        results.push({ kind: 'more', key: `more:${category}`, score: 0, category })
      return { category, results, total }
    })
    .sort((a, b) => (b.results[0]?.score ?? 0) - (a.results[0]?.score ?? 0))
}
