import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'

export function reportCleanupFailure(project: string): void {
  toast.warning(t('The cleanup script of {project} failed.', { project }))
}

/** Takes any event of a host, which runs the script itself when it removes a worktree with its threads. */
export function noteCleanupEvent({ type, projectName }: { type: string; projectName?: unknown }): void {
  if (type === 'worktree-cleanup-failed') reportCleanupFailure(String(projectName))
}
