import { colon } from '../../../../frame/text/colon.ts'
import { t } from '../../../../frame/text/t.ts'
import { shortScope } from '../shell/commandSummary.ts'

/** What the icon of a row represents. Rows choose the drawing. */
export type ToolIcon =
  | 'file'
  | 'list'
  | 'search'
  | 'web'
  | 'download'
  | 'edit'
  | 'create'
  | 'delete'
  | 'terminal'
  | 'plan'
  | 'agent'
  | 'image'
  | 'mcp'
  | 'skill'
  | 'workflow'

export type ToolTitle = {
  title: string
  icon: ToolIcon
  /** The title in two parts, if it ends with something that rows may format differently, usually a path. */
  parts?: { prefix: string; path: string; filePath: boolean }
}

/** Returns a label, followed by a colon and what it is about. */
export function labelledTitle(icon: ToolIcon, label: string, text?: string): ToolTitle {
  if (!text) return { title: label, icon }
  const prefix = label + colon()
  return { title: prefix + text, icon, parts: { prefix, path: text, filePath: false } }
}

export function pathTitle(icon: ToolIcon, label: string, path: string | undefined): ToolTitle {
  const { parts, ...title } = labelledTitle(icon, label, path)
  return parts ? { ...title, parts: { ...parts, filePath: true } } : title
}

export function searchTitle(query: string | undefined, scope?: string): ToolTitle {
  if (!query) return pathTitle('search', t('Search'), scope)
  if (scope && scope !== '.')
    return {
      title: t('Search for “{query}” in {scope}', { query, scope: shortScope(scope) }),
      icon: 'search',
    }
  return labelledTitle('search', t('Search'), `"${query}"`)
}
