import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'

/**
 * Call after uncommitted changes were moved to a worktree. Changes inside submodules can't be moved, so this
 * names the submodules whose changes stayed behind.
 */
export function warnOfSubmodules(left: readonly string[] = []): void {
  if (left.length === 0) return
  toast.warning(t('Changes in submodules stayed in the project folder: {names}', { names: left.join(', ') }))
}
