/*
 * Shows a thread's title, project and machine, next to a sheet with the thread's actions. Renaming
 * starts from that sheet and replaces the title and the line below it with a field, until the new
 * title is committed or cancelled. The sheet is also told whether the thread can continue in
 * another agent, which depends on the scopes of its server, its lock and the installed agents.
 */
import { useState } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { InlineRenameField } from '../../frame/controls/InlineRenameField.tsx'
import { ThreadTitleText } from '../../frame/controls/ThreadTitleText.tsx'
import { RemoteServerChip } from '../../projects/icons/ProjectIcon.tsx'
import { findServer } from '../../projects/machines/machine.ts'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { useInstalledAgentStatuses } from '../../state/selectors/agentStatuses.ts'
import { useProject, useThread } from '../../state/selectors/records.ts'
import { renameThreadCommand } from '../../threads/actions/catalog/threadCommands.ts'
import { useIsThreadLocked } from '../../threads/actions/threadLocks.ts'
import { ThreadActionsSheet } from './ThreadActionsSheet.tsx'
import { projectLabel } from '../../projects/projectLabel.ts'

/** The middle of a phone's header while it shows a thread. */
export function PhoneThreadTopBar({ threadId }: { threadId: string }) {
  const thread = useThread(threadId)
  const project = useProject(thread?.projectId)
  // TopBar reads fields of both records without checking them, so it's mounted only once both
  // exist. Until then the header's middle is empty.
  return thread && project && <TopBar thread={thread} project={project} />
}

function TopBar({ thread, project }: { thread: Thread; project: Project }) {
  const [isRenaming, setIsRenaming] = useState(false)
  const remote = useProjectRemoteInfo(project)
  const canContinue = useCanContinueInAnotherAgent(thread, project)
  function rename(title: string) {
    renameThreadCommand(thread.id, title)
    setIsRenaming(false)
  }
  return (
    <>
      <div className="min-w-0 flex-1">
        {isRenaming ? (
          <InlineRenameField
            initialValue={thread.title}
            onCommit={rename}
            onCancel={() => setIsRenaming(false)}
          />
        ) : (
          <>
            <h1 className="truncate text-base/tight font-semibold">
              <ThreadTitleText title={thread.title} />
            </h1>
            <div className="flex min-w-0 items-center gap-1.5 text-xs text-muted">
              <span className="truncate">{projectLabel(project)}</span>
              <RemoteServerChip info={remote} size="full" />
            </div>
          </>
        )}
      </div>
      <ThreadActionsSheet thread={thread} canContinue={canContinue} onRename={() => setIsRenaming(true)} />
    </>
  )
}

function useCanContinueInAnotherAgent({ id, agentKind, remoteServerId }: Thread, project: Project): boolean {
  // A thread without a remote server needs no scope. If the server of a remote thread isn't found,
  // the result is undefined, which the conversion at the end turns into false.
  const mayOperate = useRemoteServersStore(
    ({ servers }) =>
      !remoteServerId || findServer(servers, remoteServerId)?.scopes.includes('session:operate'),
  )
  const isLocked = useIsThreadLocked(id)
  const agents = useInstalledAgentStatuses({ remoteServerId, projectLocation: project.location })
  // An installed agent of the thread's own kind isn't enough. For a thread of kind A, agents A and
  // B give true, while A alone or an empty list gives false.
  return Boolean(mayOperate) && !isLocked && agents.some(({ kind }) => kind !== agentKind)
}
