/*
 * Joins the names, the effort label and the fast mark with ' · ', leaving out those absent or
 * empty.
 */
import { effortLabel } from '../../agents/modelLabels.ts'
import { t } from '../../frame/text/t.ts'

export function describeSelection(
  names: readonly (string | undefined)[],
  { effort, fast }: { effort?: string | undefined; fast?: boolean | undefined },
): string {
  return [...names, effort && effortLabel(effort), fast && t('Fast')].filter(Boolean).join(' · ')
}
