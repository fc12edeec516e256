import type { CommandHeader, CommandTitle } from '../../../../contracts/records/threads/toolHeader.ts'
import { inFolder } from './unwrapCommand.ts'

/**
 * A short description of what a command does, derived from the command itself or from the actions that its
 * agent reports.
 */
export type CommandSummary = CommandHeader
export type { CommandTitle }
export type CommandLabel = Extract<CommandTitle, { kind: 'label' }>['label']

const MAX_TEXT = 72

export function labelSummary(
  kind: CommandSummary['kind'],
  label: CommandLabel,
  text?: string,
  folder?: string,
): CommandSummary {
  return { kind, title: { kind: 'label', label, ...(text && { text: inFolder(shorten(text), folder) }) } }
}

export function viewSummary(
  text: string,
  { path, lines }: { path?: string; lines?: string } = {},
): CommandSummary {
  return {
    kind: 'view',
    title: { kind: 'view', text: shorten(text), ...(lines && { lines }) },
    // A path with variables or wildcards can't be opened.
    ...(path && { path: { path, filePath: !/[$*?]/.test(path) } }),
  }
}

export function searchSummary(query: string, scope?: string, additionalPatterns = 0): CommandSummary {
  return {
    kind: 'search',
    title: {
      kind: 'search',
      query: shorten(query),
      ...(scope && scope !== '.' && { scope: shortScope(scope) }),
      ...(additionalPatterns > 0 && { additionalPatterns }),
    },
  }
}

export function shorten(text: string): string {
  return text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT - 1)}…` : text
}

/** Shortens an absolute path to its end, which is enough to show where a search looks. */
export function shortScope(scope: string): string {
  if (!/^(?:\/|~\/|[a-z]:[/\\])/i.test(scope) || /\s/.test(scope)) return scope
  return scope.split(/[/\\]/).filter(Boolean).slice(-2).join('/')
}
