/*
 * Condenses the actions reported for one command into a single summary. Several reads become a
 * list of file names, while other combinations take the title of the first action and a count of
 * the rest. An unknown kind anywhere gives undefined, which lets commandSummaryOf try the command
 * text.
 */
import { pathBaseName } from '../../../../runtime/values/fileTypes.ts'
import {
  labelSummary,
  searchSummary,
  shortScope,
  viewSummary,
  type CommandSummary,
} from './commandSummary.ts'

/** What the agent itself reports about its command. */
export type ParsedCommandAction = {
  kind: 'read' | 'list' | 'search' | (string & {})
  name?: string
  path?: string
  query?: string
}

export function summarizeParsedCommandActions(
  actions: readonly ParsedCommandAction[],
): CommandSummary | undefined {
  const [first, ...others] = actions
  if (!first || !actions.every(({ kind }) => ['read', 'list', 'search'].includes(kind))) return undefined
  if (others.length === 0) return summarizeParsedCommandAction(first)
  if (actions.every(({ kind }) => kind === 'read')) {
    // Reads with neither a name nor a path are left out of the list.
    const names = actions.flatMap((action) => fileNameOf(action) ?? [])
    return names.length > 0 ? viewSummary(names.join(', ')) : undefined
  }
  const summary = summarizeParsedCommandAction(first)
  if (!summary) return undefined
  // A search at any position sets the kind, but not the title: a list followed by a search has
  // kind `search`, the list's title and one additional action.
  const isSearch = actions.some(({ kind }) => kind === 'search')
  return {
    kind: isSearch ? 'search' : summary.kind,
    title: summary.title,
    additionalActions: others.length,
  }
}

export function summarizeParsedCommandAction(action: ParsedCommandAction): CommandSummary | undefined {
  const { kind, path } = action
  if (kind === 'read') {
    const name = fileNameOf(action)
    return name ? viewSummary(name, path ? { path } : {}) : undefined
  }
  if (kind === 'list') return labelSummary('list', 'list', path || '.')
  const query = action.query?.trim()
  if (query) return searchSummary(query, path)
  // Without a query, the place searched is shown instead, so `/srv/app/src` becomes `app/src`.
  return path ? labelSummary('search', 'search', shortScope(path)) : undefined
}

function fileNameOf({ name, path }: ParsedCommandAction): string | undefined {
  // An empty name also falls through to the path.
  return name || (path && pathBaseName(path)) || undefined
}
