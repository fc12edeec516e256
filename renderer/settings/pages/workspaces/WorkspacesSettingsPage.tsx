/*
 * Lists the workspaces with their project counts, lets the user create, rename and remove them,
 * and files projects in them. The workspaces come from the shared settings store and the projects
 * from the app store, while the page itself keeps only which dialog is open and for which
 * workspace. The dialogs and selects hand their results to the workspace actions and the removal
 * command, which do the writing.
 */
import { CircleDashed, Pencil, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { isHomeProject, type Workspace } from '../../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { t } from '../../../frame/text/t.ts'
import { WorkspaceIcon } from '../../../projects/icons/WorkspaceIcon.tsx'
import { useActiveWorkspaceId } from '../../../remote/rows/activeWorkspace.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  removeWorkspaceCommand,
  workspaceRefileTarget,
} from '../../../threads/actions/projects/removeWorkspaceCommand.ts'
import { rowProps } from '../../search/defineRows.ts'
import { PAGE_ROWS } from '../../search/rows/pages.ts'
import { SettingsBadge, SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { createWorkspace, fileProject, renameWorkspace } from './workspaceActions.ts'
import { WorkspaceNameDialog } from './WorkspaceNameDialog.tsx'

/**
 * The option for no workspace shares the prefix of the others. It can't collide with a workspace
 * from createWorkspace, whose id is a random UUID.
 */
const UNFILED = 'workspace:unfiled'
/**
 * Turns an id such as 'Sea' into 'workspace:Sea'. The select's handler finds the workspace by
 * building these ids again and comparing them, not by cutting off the prefix.
 */
const workspaceOptionId = (id: string) => `workspace:${id}`

/**
 * Both dialogs are mounted only while their state is set, so each opening starts afresh.
 * WorkspaceNameDialog depends on this, because it takes over the initial name only once.
 */
export function WorkspacesSettingsPage() {
  const workspaces = useSharedSettingsStore((state) => state.workspaces)
  // filter builds a new array on each run. useShallow compares the elements and keeps the earlier
  // array while they are the same, so unrelated changes in the store don't rerender the page. Home
  // projects are dropped here and thus neither counted nor listed.
  const projects = useAppStore(
    useShallow((state) => state.projects.filter((project) => !isHomeProject(project))),
  )
  const activeId = useActiveWorkspaceId()
  // Undefined while the name dialog is closed. An empty object opens it for creating, an object
  // with a workspace for renaming that one.
  const [naming, setNaming] = useState<{ workspace?: Workspace }>()
  const [removing, setRemoving] = useState<Workspace>()
  // Looked up only while a removal awaits confirmation. The question mentions the target only if a
  // listed project is in the workspace; otherwise it shows just the workspace's name.
  const target = removing && workspaceRefileTarget(removing.id)
  // The press handler has to check this as well, because aria-disabled alone doesn't stop a press.
  const isLast = workspaces.length <= 1
  // Shared by the selects of all projects. The last option matches no workspace in the select's
  // handler, so choosing it passes undefined to fileProject.
  const options = [
    ...workspaces.map(({ id, name, icon }) => ({
      id: workspaceOptionId(id),
      label: name,
      icon: <WorkspaceIcon icon={icon} />,
    })),
    { id: UNFILED, label: t('No workspace'), icon: <CircleDashed className="size-4" /> },
  ]
  return (
    <SettingsPage
      {...rowProps(PAGE_ROWS.workspaces)}
      bodyClassName=""
      actions={
        <Button onPress={() => setNaming({})}>
          <Plus />
          {t('New workspace')}
        </Button>
      }
    >
      <ul className="divide-y divide-border border-y border-border">
        {workspaces.map((workspace) => {
          const { id, name, icon } = workspace
          // Unfiled projects appear in no count. With tides as the only project, filed in Sea, Sea
          // shows 1 project and the others show 0 projects.
          const count = projects.filter(({ workspaceId }) => workspaceId === id).length
          return (
            <li key={id} className="flex items-center gap-1 py-2">
              <WorkspaceIcon icon={icon} className="mr-2 size-4 shrink-0 text-muted" />
              <div className="min-w-0 flex-1">
                <p className="flex items-center gap-2 text-sm font-medium">
                  <span className="truncate">{name}</span>
                  {id === activeId && <SettingsBadge>{t('Current')}</SettingsBadge>}
                </p>
                <p className="text-xs text-muted">
                  {t('{count, plural, one {# project} other {# projects}}', { count })}
                </p>
              </div>
              <IconButton
                label={t('Rename {name}', { name })}
                tooltip={t('Rename')}
                tooltipDelay={150}
                onPress={() => setNaming({ workspace })}
              >
                <Pencil />
              </IconButton>
              <IconButton
                label={t('Remove {name}', { name })}
                tooltip={isLast ? t("The last workspace can't be removed.") : t('Remove')}
                tooltipDelay={150}
                // Not `isDisabled`, because a disabled button wouldn't show the tooltip with the reason.
                aria-disabled={isLast}
                onPress={() => !isLast && setRemoving(workspace)}
              >
                <Trash2 className={isLast ? 'opacity-45' : 'text-danger'} />
              </IconButton>
            </li>
          )
        })}
      </ul>
      <h2 className="mt-8 mb-2 text-sm font-semibold">{t('Projects')}</h2>
      {projects.length === 0 && <p className="text-sm text-muted">{t('No projects yet.')}</p>}
      <ul>
        {projects.map(({ id, name, workspaceId }) => (
          <li key={id} className="flex items-center justify-between gap-4 py-1">
            <span className="truncate text-sm">{name}</span>
            <Select
              aria-label={t('Workspace for {name}', { name })}
              placeholder={t('No workspace')}
              className="w-48 shrink-0"
              options={options}
              value={workspaceId ? workspaceOptionId(workspaceId) : UNFILED}
              onChange={(chosen) =>
                fileProject(
                  id,
                  workspaces.find((workspace) => workspaceOptionId(workspace.id) === chosen)?.id,
                )
              }
            />
          </li>
        ))}
      </ul>
      {naming && (
        <WorkspaceNameDialog
          mode={naming.workspace ? 'rename' : 'create'}
          initialName={naming.workspace?.name}
          onSubmit={(name) =>
            naming.workspace ? renameWorkspace(naming.workspace.id, name) : createWorkspace(name)
          }
          onClose={() => setNaming(undefined)}
        />
      )}
      {removing && (
        <ConfirmDialog
          isOpen
          title={t('Remove workspace?')}
          body={
            target && projects.some(({ workspaceId }) => workspaceId === removing.id)
              ? t('The projects of {name} will be moved to {target}.', {
                  name: removing.name,
                  target: target.name,
                })
              : removing.name
          }
          confirmLabel={t('Remove')}
          onConfirm={() => {
            removeWorkspaceCommand(removing.id)
            // Unmounts the question. Cancelling does the same without running the command.
            setRemoving(undefined)
          }}
          onClose={() => setRemoving(undefined)}
        />
      )}
    </SettingsPage>
  )
}
