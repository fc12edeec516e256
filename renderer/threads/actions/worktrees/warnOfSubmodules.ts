import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'

/** After changes were moved to a worktree: those inside submodules can't go along. */
export function warnOfSubmodules(left: readonly string[] = []): void {
  if (left.length === 0) return
  toast.warning(t('Changes in submodules stayed in the project folder: {names}', { names: left.join(', ') }))
}
