/*
 * Shows a project's name, icon and folder. The name is written for the whole group, whereas the
 * folder belongs to this copy of the project alone. A press on the folder button first checks for
 * a working agent and then opens one of two pickers, depending on whether the project has a
 * connection key. Both pickers end in the same function, which starts the relocation.
 */
import { Input } from '@heroui/react/input'
import { Folder } from 'lucide-react'
import { useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { MachineFolderPicker } from '../../projects/dialogs/MachineFolderPicker.tsx'
import { PathText } from '../../projects/dialogs/PathText.tsx'
import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { useProjectGroupMachineEntries } from '../../projects/machines/useProjectMachines.ts'
import { pickFolder } from '../../projects/create/pickFolder.ts'
import { useAppStore } from '../../state/app/store.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { relocateProjectFolder } from '../../threads/actions/projects/projectSettings.ts'
import { SettingsPage, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { isComposing } from '../../frame/util/isComposing.ts'
import { useEditedText } from '../widgets/useEditedText.ts'
import { setGroupProjectName } from './groupWriters.ts'
import { ProjectIconPicker } from './iconPicker/ProjectIconPicker.tsx'
import { SettingDifferenceNotice } from './SettingDifferenceNotice.tsx'
import { SettingScopeNote } from './SettingScopeNote.tsx'

export function ProjectGeneralSection({ project }: { project: Project }) {
  const { id } = project
  // Enter only blurs the field, so saving is left entirely to this hook and its callback.
  const name = useEditedText(project.name, (text) => {
    // Skips blank names and those that equal the stored one after trimming. 'Shop ' for a project
    // named 'Shop' writes nothing, while ' Sea ' is saved as 'Sea'.
    if (text.trim() && text.trim() !== project.name) setGroupProjectName(id, text.trim())
  })
  // Finds this copy among the group's entries. Without an entry, there is no machine to name, and
  // the note about the icon is left out.
  const own = useProjectGroupMachineEntries(id).find((entry) => entry.project.id === id)
  // Holds the machine's label only for an icon that starts with 'file:'. In other cases the value
  // is falsy, which hides the note.
  const iconMachine = project.icon?.startsWith('file:') && own?.machine.label
  // The two scope notes divide the page: name and icon are shared, the folder belongs to the
  // environment. Home projects get no folder row.
  return (
    <SettingsPage title={t('General')}>
      <SettingScopeNote projectId={id} scope="shared" />
      <SettingsRow title={t('Name')} description={t('Shown in the sidebar. The folder keeps its name.')}>
        <Input
          {...name}
          aria-label={t('Name')}
          className="w-60"
          onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && event.currentTarget.blur()}
        />
      </SettingsRow>
      <SettingDifferenceNotice
        projectId={id}
        setting={t('Name')}
        read={(member) => member.name}
        onApplyEverywhere={() => setGroupProjectName(id, project.name)}
      />
      <SettingsRow
        title={t('Icon')}
        description={
          <>
            {t("Shown next to the project's name.")}
            {iconMachine && (
              <span className="block">
                {t('This image is shown only on {iconMachine}.', { iconMachine })}
              </span>
            )}
          </>
        }
      >
        <ProjectIconPicker project={project} />
      </SettingsRow>
      <SettingScopeNote projectId={id} scope="environment" className="pt-4" />
      {!isHomeProject(project) && <ProjectLocationRow project={project} />}
    </SettingsPage>
  )
}

function ProjectLocationRow({ project }: { project: Project }) {
  // Needed only for MachineFolderPicker, which is rendered here. pickFolder delivers its result
  // through a promise instead.
  const [isBrowsing, setBrowsing] = useState(false)
  const path = projectLocationPath(project.location)
  const connectionKey = projectConnectionKey(project)
  // Takes the result of both pickers. Null, undefined, an empty path and the current path are
  // ignored, so choosing the same folder again starts no relocation.
  const relocate = (folder: string | null | undefined) => {
    if (folder && folder !== path) ignoreFailure(relocateProjectFolder(project.id, folder))
  }
  // The agent check runs on each press and therefore sees the threads as they are then. In the
  // last branch, reportCommandFailure is the second argument of then, so it receives only failures
  // of pickFolder, not errors from relocate.
  function choose(): void {
    if (isProjectMoveBlocked(project))
      toast.warning(t('An agent is working in this project. Change the folder after it has stopped.'))
    else if (connectionKey) setBrowsing(true)
    else pickFolder(path).then(relocate, reportCommandFailure)
  }
  // The picker needs both the flag and the key, so it also disappears if the project loses its
  // connection key while it is open.
  return (
    <SettingsRow
      title={t('Folder')}
      description={t(
        'Point the project to its new location after you have moved the folder. No files are moved.',
      )}
    >
      <Button
        variant="tertiary"
        className="w-60 justify-start font-normal"
        aria-label={t('Project folder: {path}', { path })}
        onPress={choose}
      >
        <Folder className="shrink-0 text-muted" />
        <PathText path={path} />
      </Button>
      {isBrowsing && connectionKey && (
        <MachineFolderPicker
          connectionKey={connectionKey}
          initialPath={path}
          onSelect={relocate}
          onClose={() => setBrowsing(false)}
        />
      )}
    </SettingsRow>
  )
}

/** Whether an agent is working in the project. It would continue in the old folder after a move. */
function isProjectMoveBlocked({ id }: Project): boolean {
  // Reads the store once, without subscribing, which is enough for a check on a press. A single
  // thread with an active turn blocks the move, but only if it carries this project's id.
  return useAppStore
    .getState()
    .threads.some(({ projectId, status }) => projectId === id && isTurnActiveStatus(status))
}
