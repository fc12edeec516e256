import type { PrMergeMethod } from '../../../contracts/records/git/pullRequest.ts'
import { t } from '../../../frame/text/t.ts'

/** In the order in which all lists show them. */
export const MERGE_METHODS: readonly PrMergeMethod[] = ['squash', 'merge', 'rebase']

export function mergeMethodLabel(method: PrMergeMethod): string {
  if (method === 'merge') return t('Create a merge commit')
  return method === 'rebase' ? t('Rebase and merge') : t('Squash and merge')
}
