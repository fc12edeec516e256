/*
 * Shows a message where the git panel has no changes to list, with a button for the next step
 * where one applies. Buttons that set up the repository are left out when the review is read-only.
 * The setup calls refresh the review whether they succeed or fail. Adding a remote can take two
 * attempts: the first checks the address, and if no repository answers there, the second adds the
 * same address unchecked. `NoChanges` holds whether the dialog is open, while the dialog holds the
 * typed text.
 */
import { CircleCheck, FolderGit2, FolderX } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { t } from '../../frame/text/t.ts'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useAsyncOperation } from '../../frame/util/useAsyncOperation.ts'
import type { Review } from '../reviewTarget.ts'
import { addGitRemote, initGitRepository } from './repositorySetup.ts'

export function NotARepository({ review }: { review: Review }) {
  const { busy, run } = useAsyncOperation()
  return (
    <EmptyState icon={FolderGit2} title={t("This folder isn't a git repository.")}>
      {!review.readOnlyReason && (
        <Button variant="secondary" isPending={busy} onPress={() => run(() => initGitRepository(review))}>
          {t('Create repository')}
        </Button>
      )}
    </EmptyState>
  )
}

export function FolderGone({ review: { project, projectLocation, isWorktree } }: { review: Review }) {
  // A worktree gets only the title, because the description and the button both lead to the
  // project's own settings. Spreading `false` adds no prop.
  return (
    <EmptyState
      icon={FolderX}
      title={t('The folder {path} no longer exists.', { path: projectLocationPath(projectLocation) })}
      {...(!isWorktree && {
        description: t('If you moved it, choose its new location in the project settings.'),
      })}
    >
      {!isWorktree && (
        <Button variant="secondary" onPress={() => usePanelStore.getState().openProjectSettings(project.id)}>
          {t('Project settings')}
        </Button>
      )}
    </EmptyState>
  )
}

type NoChangesProps = {
  review: Review
  hasRemote: boolean
  hasCommit: boolean
  isPartOfRepository: boolean
  isShown: boolean
}

/**
 * Says that there are no changes. Stays mounted, but hidden, when there are some. Otherwise, its dialog for
 * adding a remote would close as soon as an agent changes a file.
 */
export function NoChanges({ review, hasRemote, hasCommit, isPartOfRepository, isShown }: NoChangesProps) {
  const [isAdding, setAdding] = useState(false)
  // The order matters: a repository with neither a remote nor a commit gets the hint about the
  // remote, which matches the button shown below it.
  function describe() {
    if (!hasRemote) return t('Add a remote to push and pull.')
    if (!hasCommit) return t('Nothing is committed yet.')
    return t(isPartOfRepository ? 'Everything in this folder is committed.' : 'Everything is committed.')
  }
  return (
    <>
      {isShown && (
        <EmptyState icon={CircleCheck} title={t('No changes')} description={describe()}>
          {!hasRemote && !review.readOnlyReason && (
            <Button variant="secondary" onPress={() => setAdding(true)}>
              {t('Add remote')}
            </Button>
          )}
        </EmptyState>
      )}
      {/* Keep the dialog open even if a slow status read finds a remote: the typed text must not be lost. */}
      {(isAdding || !hasRemote) && <AddRemoteDialog review={review} isOpen={isAdding} setOpen={setAdding} />}
    </>
  )
}

type DialogProps = { review: Review; isOpen: boolean; setOpen: (isOpen: boolean) => void }

function AddRemoteDialog({ review, isOpen, setOpen }: DialogProps) {
  // While there is no remote, the dialog stays mounted when closed, so the typed name and address
  // are still there when it is opened again.
  const [name, setName] = useState('origin')
  const [url, setUrl] = useState('')
  const [askedUrl, setAskedUrl] = useState('')
  const { busy, error, run } = useAsyncOperation()
  const [remote, address] = [name.trim(), url.trim()]
  const canAdd = !busy && remote !== '' && address !== ''
  // The error belongs to the address that was tried. If `a.git` fails and the user types `b.git`,
  // this becomes null, the button says "Add" again, and `b.git` is checked first. Changing only
  // the name keeps the error.
  const silence = !busy && askedUrl === address ? error : null

  function add(): void {
    // Enter in the address field calls this directly, so the disabled button alone wouldn't
    // prevent an empty or a second request.
    if (!canAdd) return
    setAskedUrl(address)
    // `silence` still has the value from this render, so setting the asked address above doesn't
    // affect it.
    const isUnchecked = silence !== null
    // Other failures resolve to false after a toast, which leaves the dialog open with its text.
    run(async () => (await addGitRemote(review, { remote, url: address, isUnchecked })) && setOpen(false))
  }

  const footer = (
    <>
      <Button variant="ghost" onPress={() => setOpen(false)}>
        {t('Cancel')}
      </Button>
      <Button isPending={busy} isDisabled={!canAdd} onPress={add}>
        {silence === null ? t('Add') : t('Add anyway')}
      </Button>
    </>
  )
  return (
    <Modal size="sm" title={t('Add remote')} isOpen={isOpen} onOpenChange={setOpen} footer={footer}>
      <div className="flex flex-col gap-3">
        <TextField label={t('Name')} value={name} onChange={setName} />
        <TextField
          autoFocus
          label={t('Address')}
          placeholder="git@example.com:team/project.git"
          value={url}
          onChange={setUrl}
          onEnter={add}
        />
        <FormError text={silence} />
      </div>
    </Modal>
  )
}
