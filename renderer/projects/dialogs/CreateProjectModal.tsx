import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { t } from '../../frame/text/t.ts'
import { currentPlatform } from '../../runtime/values/platform.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { createLocalProject } from '../create/localProjects.ts'
import { validateProjectName } from '../create/projectNames.ts'
import { createRemoteProject } from '../create/remoteProjects.ts'
import { directoryKindFor, joinChildPath, remoteProjectLocation } from '../locations.ts'
import { useMachinePlatform } from '../machines/useManageableMachines.ts'
import { DestinationFields } from './DestinationFields.tsx'
import { typedDestination, typedNewProject } from './typedProject.ts'
import { useProjectDestination } from './useProjectDestination.ts'
import { useSubmission } from './useSubmission.ts'

export function CreateProjectModal() {
  const isOpen = usePanelStore((panels) => panels.createProjectModalOpen)
  const closeModal = usePanelStore((panels) => panels.closeCreateProjectModal)
  function close() {
    typedNewProject.forget()
    typedDestination.forget('create')
    closeModal()
  }
  return isOpen ? <CreateDialog onClose={close} /> : null
}

function CreateDialog({ onClose }: { onClose: () => void }) {
  const [name, setName] = typedNewProject.useTyped(undefined, '')
  const submission = useSubmission(t("The project couldn't be created."), onClose)
  const destination = useProjectDestination('create', submission.clearError)
  const { machineKey, choice, folder, folderError } = destination
  const machinePlatform = useMachinePlatform(machineKey)
  const isValid = !validateProjectName(name) && !folderError
  const kind = machineKey
    ? remoteProjectLocation(machineKey, folder, machinePlatform).kind
    : directoryKindFor(choice, currentPlatform())

  function create() {
    if (!isValid) return
    submission.submit(() =>
      machineKey
        ? createRemoteProject(machineKey, folder, name)
        : createLocalProject({ mode: 'scratch', choice, dir: folder, name }),
    )
  }

  const footer = (
    <>
      <Button variant="ghost" isDisabled={submission.isBusy} onPress={onClose}>
        {t('Cancel')}
      </Button>
      <Button isDisabled={!isValid} isPending={submission.isBusy} onPress={create}>
        {t('Create')}
      </Button>
    </>
  )
  return (
    <Modal
      isOpen
      // Don't let the user close the dialog while the project is being created. After a failure, the user
      // needs it to correct the input and try again.
      isLocked={submission.isBusy}
      onOpenChange={onClose}
      title={t('New project')}
      footer={footer}
    >
      <div className="flex flex-col gap-3">
        <p className="text-sm text-muted">{t('Creates a folder and adds it as a project.')}</p>
        <DestinationFields
          destination={destination}
          preview={isValid ? joinChildPath(folder, name.trim(), kind) : undefined}
          name={name}
          submitError={submission.error}
        >
          <TextField
            autoFocus
            label={t('Project name')}
            placeholder={t('New project')}
            value={name}
            onChange={setName}
            onEnter={create}
          />
        </DestinationFields>
      </div>
    </Modal>
  )
}
