/*
 * Lists the projects of one paired machine and opens the sheets for adding a project or acting on
 * one. The projects come from the caller, while the store says which of them this device leaves
 * out. The same content serves two presentations, a page with a floating button and a full-screen
 * sheet with a button in its head. Both nested sheets are part of that content, so they work in
 * either.
 */
import { Folder, Plus } from 'lucide-react'
import { useState } from 'react'
import { locationHostPath } from '../../contracts/records/projects/location.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../frame/text/t.ts'
import { isRemoteProjectSynced } from '../../remote/servers/availability.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServer } from '../../remote/servers/types.ts'
import { MobileCircleButton } from '../../shell/phone/pageSlots.tsx'
import { PathText } from '../dialogs/PathText.tsx'
import { stripDesktopLabelPrefix } from '../machines/machineLabels.ts'
import { canManageProjects } from '../machines/useManageableMachines.ts'
import { typedHostProject } from '../dialogs/typedProject.ts'
import { AddHostProjectSheet } from './AddHostProjectSheet.tsx'
import { ProjectActionSheet } from './ProjectActionSheet.tsx'

export type ProjectsManagerSheetProps = {
  server: RemoteServer
  /** The machine's projects, with the ids and paths that they have on that machine. */
  projects: readonly Project[]
  /**
   * Whether the machine is connected now. Adding and removing need this; showing or hiding a
   * project here doesn't.
   */
  isOnline: boolean
  onClose: () => void
  /**
   * With `page`, the surroundings must offer the way out, since `onClose` is used only by `sheet`.
   */
  presentation: 'page' | 'sheet'
}

/** Manages the projects of one paired machine on a phone. */
export function ProjectsManagerSheet({
  server,
  projects,
  isOnline,
  onClose,
  presentation,
}: ProjectsManagerSheetProps) {
  const connectionKey = remoteServerConnectionKey(server)
  // Selects the entry of this machine alone, so changes to the exclusions of other machines don't
  // cause a render.
  const excludedIds = remoteServers((state) => state.excludedProjectIds[connectionKey])
  // Holds the id instead of the project, so that the action sheet gets the current record from
  // `rows` on each render.
  const [chosenId, setChosenId] = useState<string>()
  // Opens the add sheet right away if entries for this machine were kept, so the user can continue
  // where they stopped.
  const [isAdding, setAdding] = useState(() => typedHostProject.read(connectionKey) !== undefined)
  // The home project isn't listed, so it can't be hidden or removed from here. A machine that has
  // nothing else shows the empty state.
  const rows = projects.filter((project) => !isHomeProject(project))
  // Becomes undefined when the chosen project leaves the list, for example after its removal
  // elsewhere, and the action sheet then disappears with it.
  const chosen = rows.find(({ id }) => id === chosenId)
  const canManage = canManageProjects(server)
  // Adding needs both the permission and a connection. `canManage` is passed on separately,
  // because the action sheet shows a disabled entry for an offline machine.
  const canAdd = canManage && isOnline
  const addLabel = t('Add a project')
  // Shared by the round button of the page and the icon button of the sheet, which differ only in
  // how they take the label and in style.
  const add = { onPress: () => setAdding(true), children: <Plus /> }

  const content = (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-2 pb-20">
      {rows.map((project) => (
        <ProjectRow
          key={project.id}
          project={project}
          machine={stripDesktopLabelPrefix(server.label)}
          isSynced={isRemoteProjectSynced(project.id, excludedIds)}
          onPress={() => setChosenId(project.id)}
        />
      ))}
      {rows.length === 0 && (
        <EmptyState
          icon={Folder}
          title={t('No projects')}
          description={canAdd && t('Add a project to start a thread on this machine.')}
        />
      )}
      {!canAdd && (
        <p className="p-2 text-xs text-muted">
          {t(
            isOnline ? "This pairing isn't allowed to add projects." : 'Connect to the host to add projects.',
          )}
        </p>
      )}
      {isAdding && <AddHostProjectSheet desktopId={connectionKey} onClose={() => setAdding(false)} />}
      {chosen && (
        <ProjectActionSheet
          connectionKey={connectionKey}
          project={chosen}
          isSynced={isRemoteProjectSynced(chosen.id, excludedIds)}
          canManage={canManage}
          isOnline={isOnline}
          onClose={() => setChosenId(undefined)}
        />
      )}
    </div>
  )
  // The page brings no heading of its own. The button is placed relative to this container, and
  // the bottom padding of the list leaves room to scroll the last row clear of it.
  if (presentation === 'page') {
    return (
      <div className="relative flex size-full flex-col pt-2">
        {content}
        {canAdd && (
          <MobileCircleButton
            {...add}
            variant="primary"
            aria-label={addLabel}
            className="absolute right-4 bottom-[max(0.75rem,env(safe-area-inset-bottom))]"
          />
        )}
      </div>
    )
  }
  return (
    <MobileSheet fullScreen label={t('Projects')} onClose={onClose}>
      <div className="m-sheet-head flex items-center justify-between">
        {t('Projects')}
        {canAdd && <IconButton {...add} label={addLabel} tooltip={false} />}
      </div>
      {content}
    </MobileSheet>
  )
}

type RowProps = { project: Project; machine: string; isSynced: boolean; onPress: () => void }

/**
 * A project that isn't shown on this device stays in the list, dimmed and marked, because this row
 * is the way to show it again.
 */
function ProjectRow({ project, machine, isSynced, onPress }: RowProps) {
  return (
    <button type="button" className="m-sheet-action shrink-0" onClick={onPress}>
      <Folder aria-hidden className={`size-4 shrink-0 text-muted ${isSynced ? '' : 'opacity-45'}`} />
      <span className="flex min-w-0 flex-1 flex-col">
        <span data-done={isSynced ? undefined : ''} className="truncate data-done:text-muted">
          {project.name}
        </span>
        <span className="flex text-xs text-muted">
          <PathText path={locationHostPath(project.location)} />
          <span className="max-w-1/3 shrink-0 truncate whitespace-pre"> · {machine}</span>
        </span>
      </span>
      {!isSynced && <span className="shrink-0 text-xs text-muted">{t('Not shown here')}</span>}
    </button>
  )
}
