/*
 * Draws a project's heading, which folds its threads and carries buttons for files, terminal and
 * git. Whether the project can be used is worked out first, and that one result closes the
 * chevron, dims the row, disables the press and removes the buttons. While folded, the heading
 * takes over the mark of threads that wait for the user.
 */
import type { Ref } from 'react'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { ProjectIcon, RemoteServerChip } from '../../projects/icons/ProjectIcon.tsx'
import { remoteServerStatusLabel } from '../../projects/machines/machineLabels.ts'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'
import { usePendingActionsStore } from '../../remote/keyedActions.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { projectRemovalKey } from '../../threads/actions/projects/removeProjectCommand.tsx'
import { asksUser } from '../model/listEntries.ts'
import { useListedThreads } from '../model/useSidebarModel.ts'
import { SidebarButton } from '../SidebarButton.tsx'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { ProjectMenu } from './ProjectMenu.tsx'
import { Chevron, FilesButton, GitControls, TerminalButton, WaitingMark } from './rowControls.tsx'
import { useRowMenu } from './rowMenu.tsx'

type Props = {
  project: Project
  isCollapsed: boolean
  isUnreachable: boolean
  handleRef?: Ref<HTMLDivElement> | undefined
}

/**
 * The row of a home project, which holds threads outside any folder, has only a terminal button and no menu,
 * because no other action applies to it.
 */
export function ProjectHeaderRow({ project, isCollapsed, isUnreachable, handleRef }: Props) {
  const { id, name } = project
  const remote = useProjectRemoteInfo(project)
  // The key is present while a removal is pending, which swaps the project icon for a loader and
  // makes the row inert.
  const isRemoving = usePendingActionsStore(({ pending }) => projectRemovalKey(id) in pending)
  const isHome = isHomeProject(project)
  // The home project, which holds threads outside any folder, is stored as disabled to keep it out of lists
  // of projects.
  const isDisabled = project.disabled === true && !isHome
  // An inert row looks collapsed, but the stored collapse state isn't touched. A project that was
  // open unfolds again once its host is reachable.
  const isInert = isDisabled || isUnreachable || isRemoving
  const menu = useRowMenu()
  // Shared props of the row's buttons, which keeps them all on the same project.
  const checkout = { projectId: id, name }
  const projectLocation = projectLocationPath(project.location)
  // Empty for a project without a server name, so the joined tooltip is then just the path.
  // Otherwise it reads path · server · status.
  const machine = remote.serverName ? [remote.serverName, remoteServerStatusLabel(remote.status)] : []
  // Leaving out the handlers is what keeps the home project without a menu. An inert project keeps
  // them, so it can still be enabled or removed from there.
  return (
    <>
      <div {...(isHome ? {} : menu.handlers)}>
        <SidebarButton
          liveText
          tooltipAlways
          handleRef={handleRef}
          icon={<Chevron isOpen={!isCollapsed && !isInert} />}
          label={
            <span className="flex items-center gap-1.5">
              {isRemoving ? (
                <PixelLoader size="xs" />
              ) : (
                <ProjectIcon
                  project={project}
                  remote={remote}
                  className="size-4 shrink-0"
                  showEnvironment={!remote.isRemote}
                />
              )}
              <span className="truncate font-medium">{isHome ? t('Home') : name}</span>
              <RemoteServerChip info={remote} size="xs" />
            </span>
          }
          tooltip={
            isDisabled
              ? t('Disabled: {projectLocation}', { projectLocation })
              : [projectLocation, ...machine].join(' · ')
          }
          isExpanded={!isCollapsed && !isInert}
          isDimmed={isInert}
          onPress={
            isInert ? undefined : () => useSidebarUiStore.getState().setProjectCollapsed(id, !isCollapsed)
          }
          suffix={
            !isInert && (
              <>
                {isCollapsed && <FoldedThreadsMark projectId={id} />}
                {!isHome && <FilesButton {...checkout} />}
                <TerminalButton {...checkout} />
                {!isHome && <GitControls {...checkout} onReview={() => openGitReview(id)} />}
              </>
            )
          }
        />
      </div>
      {menu.surface && <ProjectMenu project={project} surface={menu.surface} />}
    </>
  )
}

/**
 * A component of its own so that the thread list is watched only while the project is folded; the
 * header mounts it in that case alone.
 */
function FoldedThreadsMark({ projectId }: { projectId: string }) {
  const waiting = useListedThreads((thread) => thread.projectId === projectId && asksUser(thread))
  return waiting.length > 0 && <WaitingMark />
}
