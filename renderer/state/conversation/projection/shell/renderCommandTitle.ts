/*
 * Turns a structured command title into one line of text. The kind of the title picks the format,
 * the caller supplies the words through its labels, and colon() supplies the separator. View
 * titles get their start from viewPrefix, which other code can also use alone.
 */
import { colon } from '../../../../frame/text/colon.ts'
import type { CommandLabel, CommandTitle } from './commandSummary.ts'

export type CommandTitleLabels = {
  label: (name: CommandLabel | 'view') => string
  searchIn: (query: string, scope: string) => string
}

export function renderCommandTitle(title: CommandTitle, { label, searchIn }: CommandTitleLabels): string {
  switch (title.kind) {
    case 'label':
      return title.text ? `${label(title.label)}${colon()}${title.text}` : label(title.label)
    case 'view':
      return `${viewPrefix(title, label)}${title.text}`
    case 'search': {
      const { query, scope, additionalPatterns } = title
      const found = scope ? searchIn(query, scope) : `${label('search')}${colon()}"${query}"`
      // One extra pattern gives "first" +1, while zero or undefined adds nothing.
      return additionalPatterns ? `${found} +${additionalPatterns}` : found
    }
  }
}

/** Returns the text before the file's name, such as "Read 5-10: ". */
export function viewPrefix(
  { lines }: Extract<CommandTitle, { kind: 'view' }>,
  label: CommandTitleLabels['label'],
): string {
  return `${label('view')}${lines ? ` ${lines}` : ''}${colon()}`
}
