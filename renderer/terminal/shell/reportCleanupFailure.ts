import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'

export function reportCleanupFailure(project: string): void {
  toast.warning(t('The cleanup script of {project} failed.', { project }))
}

/** Takes any event of a host, which tidies up itself when it removes a worktree with its threads. */
export function noteCleanupEvent(event: { type: string; projectName?: unknown; branch?: unknown }): void {
  if (event.type === 'worktree-cleanup-failed') reportCleanupFailure(String(event.projectName))
  if (event.type !== 'worktree-branch-kept') return
  const branch = String(event.branch)
  toast.info(t('The branch {branch} stays: it has commits that are nowhere else.', { branch }), {
    timeout: 10_000,
  })
}
