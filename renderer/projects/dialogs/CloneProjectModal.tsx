import { Link } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { CloneSource } from '../../contracts/procedures/groups/forgeCommandLine.ts'
import { ForgeIcon } from '../../frame/controls/ForgeIcon.tsx'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { cloneLocalProject } from '../create/localProjects.ts'
import {
  projectNameFromCloneSource,
  projectNameFromRepo,
  validateProjectName,
} from '../create/projectNames.ts'
import { cloneRemoteProject } from '../create/remoteProjects.ts'
import { DestinationFields } from './DestinationFields.tsx'
import { ForgeRepositoryPicker } from './ForgeRepositoryPicker.tsx'
import {
  type RunningClone,
  runningClone,
  typedClone,
  typedDestination,
  withoutCredentials,
} from './typedProject.ts'
import { type ForgeRepositories, useForgeRepositories } from './useForgeRepositories.ts'
import { useProjectDestination } from './useProjectDestination.ts'
import { useSubmission } from './useSubmission.ts'

type CloneSourceMode = CloneSource['kind']

export function CloneProjectModal() {
  const isOpen = usePanelStore((panels) => panels.cloneProjectModalOpen)
  const closeModal = usePanelStore((panels) => panels.closeCloneProjectModal)
  function close() {
    typedClone.forget()
    runningClone.forget()
    typedDestination.forget('clone')
    closeModal()
  }
  return isOpen ? <CloneDialog onClose={close} /> : null
}

function CloneDialog({ onClose }: { onClose: () => void }) {
  const submission = useSubmission(t("The repository couldn't be cloned."), onClose)
  const destination = useProjectDestination('clone', submission.clearError)
  const forge = useForgeRepositories(destination)
  const [typed] = useState(() => typedClone.read())
  const [chosenMode, setChosenMode] = useState<CloneSourceMode | undefined>(
    typed?.address ? 'url' : undefined,
  )
  const [address, setAddress] = useState(typed?.address ?? '')
  const [proposedName, setProposedName] = useState(() => projectNameFromCloneSource(address))
  const [typedName, setTypedName] = useState(typed?.name)
  typedClone.useKept(
    undefined,
    address || typedName !== undefined
      ? { address: withoutCredentials(address), name: typedName }
      : undefined,
  )

  // A page that was reloaded goes on waiting for its clone.
  const [running, setRunning] = useState(() => runningClone.read())
  runningClone.useKept(undefined, running && withoutSecrets(running))
  const goOn = useEffectEvent(() => {
    if (running) send(running)
  })
  useEffect(() => goOn(), [])

  const mode = chosenMode ?? (forge.accounts.value?.length === 0 ? 'url' : 'github')
  const source = cloneSourceOf(mode, address.trim(), forge)
  const name = typedName ?? proposedName
  const isValid = !validateProjectName(name) && !destination.folderError

  const { isBusy } = submission
  const focusedBefore = useRef<Element>(null)
  // While the project is created, the form is hidden and loses the focus. Restore the focus afterwards,
  // because without it even Escape wouldn't reach the dialog.
  useEffect(() => {
    if (!isBusy && focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus()
  }, [isBusy])

  function chooseMode(next: CloneSourceMode) {
    setChosenMode(next)
    submission.clearError()
  }
  function propose(next: string) {
    setProposedName(next)
    submission.clearError()
  }
  function clone() {
    if (!source || !isValid) return
    focusedBefore.current = document.activeElement
    const place = { parentDir: destination.folder, connectionKey: destination.machineKey }
    send({ commandId: crypto.randomUUID(), name, source, ...place })
  }
  function send({ connectionKey, ...request }: RunningClone) {
    setRunning({ connectionKey, ...request })
    submission.submit(() => {
      const cloning = connectionKey
        ? cloneRemoteProject({ ...request, connectionKey })
        : cloneLocalProject(request)
      return cloning.catch((error: unknown) => {
        setRunning(undefined)
        throw error
      })
    })
  }

  const footer = (
    <>
      {!isBusy && (
        <Button variant="ghost" onPress={onClose}>
          {t('Cancel')}
        </Button>
      )}
      <Button isDisabled={!source || !isValid} isPending={isBusy} onPress={clone}>
        {t(isBusy ? 'Cloning…' : 'Clone')}
      </Button>
    </>
  )
  return (
    <Modal
      isOpen
      isEdited={!isBusy && address.trim() !== ''}
      isLocked={isBusy}
      onOpenChange={onClose}
      size="lg"
      title={t(isBusy ? 'Cloning…' : 'Clone a repository')}
      footer={footer}
    >
      {isBusy && running && <CloneProgress source={running.source} name={running.name.trim()} />}
      <div hidden={isBusy} className="flex flex-col gap-3">
        <p className="text-sm text-muted">{t('Copies a repository to a folder and adds it as a project.')}</p>
        <SegmentedTabs
          equalWidth
          shape="rounded"
          ariaLabel={t('Clone from')}
          active={mode}
          onChange={chooseMode}
          tabs={[
            { id: 'github', label: 'GitHub', icon: <ForgeIcon className="size-3.5" /> },
            { id: 'url', label: t('Address'), icon: <Link aria-hidden className="size-3.5" /> },
          ]}
        />
        {mode === 'github' ? (
          <ForgeRepositoryPicker
            forge={forge}
            onUseAddress={() => chooseMode('url')}
            onChoose={(repo) => {
              forge.selectRepo(repo)
              propose(projectNameFromRepo(repo.nameWithOwner))
            }}
          />
        ) : (
          <TextField
            autoFocus
            label={t('Repository address')}
            placeholder="https://github.com/owner/repository.git"
            value={address}
            onEnter={clone}
            onChange={(typed) => {
              // The dialog lists repositories if the selected machine has forge accounts. Once the user has
              // typed an address, keep showing this text field, even for such a machine.
              setChosenMode('url')
              setAddress(typed)
              propose(projectNameFromCloneSource(typed))
            }}
          />
        )}
        <DestinationFields destination={destination} name={name} submitError={submission.error}>
          <TextField
            label={t('Folder name')}
            placeholder={t(msg('repository', 'stands for the name of a folder'))}
            value={name}
            onChange={setTypedName}
            onEnter={clone}
          />
        </DestinationFields>
      </div>
    </Modal>
  )
}

const withoutSecrets = ({ source, ...request }: RunningClone): RunningClone => ({
  ...request,
  source: source.kind === 'url' ? { ...source, url: withoutCredentials(source.url) } : source,
})

function CloneProgress({ source, name }: { source: CloneSource; name: string }) {
  const cloneTarget = source.kind === 'url' ? source.url : source.nameWithOwner
  return (
    <div role="status" className="flex flex-col items-center gap-1 py-10 text-center text-sm wrap-anywhere">
      <PixelLoader size="lg" className="mb-3 text-muted" />
      <p className="text-foreground">{t('Cloning {cloneTarget}', { cloneTarget })}</p>
      <p className="text-muted">{t('Folder: {name}', { name })}</p>
    </div>
  )
}

function cloneSourceOf(
  mode: CloneSourceMode,
  url: string,
  { account, repo }: ForgeRepositories,
): CloneSource | undefined {
  if (mode === 'url') return url ? { kind: 'url', url } : undefined
  if (!account || !repo) return undefined
  return {
    kind: 'github',
    nameWithOwner: repo.nameWithOwner,
    account: { host: account.host, login: account.login },
  }
}
