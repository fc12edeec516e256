import { colon } from '../../../../frame/text/colon.ts'
import { t } from '../../../../frame/text/t.ts'
import { shortScope } from '../shell/commandSummary.ts'

/** What the icon of a row stands for. Rows choose the drawing. */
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
  /** The title cut in two, when it ends with something that rows may set apart, a path above all. */
  parts?: { prefix: string; path: string; filePath: boolean }
}

/** A label, and after a colon what it is about. */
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
