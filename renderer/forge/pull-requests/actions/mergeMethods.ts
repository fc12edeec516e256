import type { PrMergeMethod } from '../../../contracts/records/git/pullRequest.ts'
import { t } from '../../../frame/text/t.ts'

/** All merge methods, in the order in which menus list them. */
export const MERGE_METHODS: readonly PrMergeMethod[] = ['squash', 'merge', 'rebase']

export function mergeMethodLabel(method: PrMergeMethod): string {
  if (method === 'merge') return t('Create a merge commit')
  return method === 'rebase' ? t('Rebase and merge') : t('Squash and merge')
}
