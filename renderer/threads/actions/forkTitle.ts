import { t } from '../../frame/text/t.ts'

/** Adds "(fork)" to the title, but only once if a fork is forked again. */
export const forkTitle = (title: string): string =>
  forkMarkOf(title) ? title : t('{title} (fork)', { title })

/**
 * The text at the end of a title that marks a fork. Undefined for other titles, and in languages
 * that put the mark elsewhere.
 */
export function forkMarkOf(title: string): string | undefined {
  const mark = t('{title} (fork)', { title: '' })
  return title.endsWith(mark) ? mark : undefined
}
