import { t } from '../../frame/text/t.ts'

/** A fork of a fork needs no second mark. */
export const forkTitle = (title: string): string =>
  forkMarkOf(title) ? title : t('{title} (fork)', { title })

/** What tells a fork from its source at the end of the title, if that is where the language has it. */
export function forkMarkOf(title: string): string | undefined {
  const mark = t('{title} (fork)', { title: '' })
  return title.endsWith(mark) ? mark : undefined
}
