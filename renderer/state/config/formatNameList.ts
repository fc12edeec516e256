import { t } from '../../frame/text/t.ts'

/** Names in a sentence for the user. */
export function formatNameList(names: readonly string[]): string {
  const [first, ...others] = names
  if (first === undefined) return t('none')
  const tail = others.at(-1)
  return tail === undefined ? first : t('{head} and {tail}', { head: names.slice(0, -1).join(', '), tail })
}
