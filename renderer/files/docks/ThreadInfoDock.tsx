/*
 * Lists the basic facts of a thread, such as its project, branch and folders, each with a button
 * to copy it except for the project's name. ThreadInfoDock collects the values from the thread,
 * its project and the git status, and passes them on even if they are missing; ThreadInfoRow
 * leaves out the empty ones. The collapsed header shows the branch, or the project's name if there
 * is none.
 */
import { GitBranch, Info } from 'lucide-react'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { CopyValueButton } from '../../frame/controls/CopyValueButton.tsx'
import { t } from '../../frame/text/t.ts'
import { folderStatus } from '../../state/git/folderStatus.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { CollapsibleDock } from './CollapsibleDock.tsx'
import { DOCK_TITLES } from './dockTitles.ts'

export function ThreadInfoDock({ thread }: { thread: Thread }) {
  const { projectId, worktreePath } = thread
  const project = useProject(projectId)
  // The branch in the git status is preferred, as the one stored in the thread may be out of date.
  // The stored one is used while the folder has no status, or its status has no branch.
  const branch =
    useGitStatusStore((git) => folderStatus(git, projectId, worktreePath)?.branch) || thread.worktreeBranch
  // Always passed to the dock, which therefore starts collapsed. The icon and the monospaced font
  // mark a branch, so a project's name gets neither.
  const summary = (
    <span title={branch || project?.name} className="flex min-w-0 items-center gap-1 self-center text-muted">
      {branch && <GitBranch aria-hidden className="size-3 shrink-0" />}
      <span className={`truncate ${branch ? 'font-mono' : ''}`}>{branch || project?.name}</span>
    </span>
  )
  return (
    <CollapsibleDock icon={Info} title={t(DOCK_TITLES.info)} summary={summary}>
      <dl className="divide-y divide-separator">
        <ThreadInfoRow label={t('Project')} value={project?.name} isName />
        <ThreadInfoRow label={t('Branch')} value={branch} />
        <ThreadInfoRow label={t('Session')} value={thread.sessionRef?.providerSessionId} />
        <ThreadInfoRow
          label={t('Location')}
          value={project && projectLocationPath(project.location)}
          isPath
        />
        <ThreadInfoRow label={t('Worktree')} value={worktreePath} isPath />
      </dl>
    </CollapsibleDock>
  )
}

type RowProps = { label: string; value: string | null | undefined; isName?: boolean; isPath?: boolean }

function ThreadInfoRow({ label, value, isName, isPath }: RowProps) {
  // Covers undefined, null and an empty string, so callers needn't check optional values
  // themselves.
  if (!value) return null
  // Paths go below their label and wrap at any character, so they can be read in full. Other
  // values share a line with the label and are cut off, with the whole text in the tooltip. The
  // copy button is hidden by zero width and opacity and not removed, so the keyboard can still
  // reach it, and focus makes it appear.
  return (
    <div
      className={`group flex min-h-row ${isPath ? 'flex-col py-1' : 'items-center justify-between gap-3'}`}
    >
      <dt className="shrink-0 text-muted">{label}</dt>
      <dd
        className={`flex min-w-0 items-center justify-between select-text ${isName ? 'font-medium' : 'font-mono'}`}
      >
        <span title={value} className={isPath ? 'wrap-anywhere' : 'truncate'}>
          {value}
        </span>
        {!isName && (
          <span className="w-0 shrink-0 opacity-0 group-hover:w-auto group-hover:opacity-100 focus-within:w-auto focus-within:opacity-100 pointer-coarse:w-auto pointer-coarse:opacity-100">
            <CopyValueButton value={value} label={label} failureMessage={t("It couldn't be copied.")} />
          </span>
        )}
      </dd>
    </div>
  )
}
