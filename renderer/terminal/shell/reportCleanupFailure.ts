/*
 * Turns what happened when a worktree was removed into toasts. `noteCleanupEvent` compares the
 * event's type with three known ones and ignores others, so callers needn't filter first.
 */
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'

export function reportCleanupFailure(project: string): void {
  toast.warning(t('The cleanup script of {project} failed.', { project }))
}

type HostEvent = {
  type: string
  projectName?: unknown
  branch?: unknown
  submodule?: unknown
  folder?: unknown
}

/** Reports what the host couldn't clean up, or has kept, when it removed a worktree. */
export function noteCleanupEvent({ type, projectName, branch, submodule, folder }: HostEvent): void {
  if (type === 'worktree-cleanup-failed') reportCleanupFailure(String(projectName))
  if (type === 'worktree-branch-kept') {
    // The choice of text below tests the raw `submodule`, not this converted one:
    // `String(undefined)` is the non-empty text "undefined" and would count as present.
    const names = { branch: String(branch), submodule: String(submodule) }
    const text = submodule
      ? t("Unpushed commits of {submodule} are now on the branch {branch} in the project's own copy.", names)
      : t('The branch {branch} was kept because it has commits that exist nowhere else.', names)
    toast.info(text, { timeout: 10_000 })
  }
  if (type === 'worktree-files-left') {
    const text = t("The worktree was removed, but {folder} couldn't be deleted.", { folder: String(folder) })
    toast.warning(text, { timeout: 0 })
  }
}
