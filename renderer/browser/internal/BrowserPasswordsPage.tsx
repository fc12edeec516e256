/*
 * Lists the saved credentials and lets the user add, edit, reveal, copy and delete them. Passwords
 * are requested from the host one at a time, when the user edits, shows or copies one. The store's
 * revision ties the parts together: a new revision reloads the list, hides revealed passwords and
 * makes answers to older list, edit and reveal requests be dropped. The page owns the editor, the
 * list owns the search and the delete confirmation, and the rows report their choices upwards by
 * id.
 */
import { Copy, Ellipsis, Eye, EyeOff, KeyRound, Plus, ShieldCheck } from 'lucide-react'
import { useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { BrowserCredential } from '../../contracts/records/hosts/browser.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ContextMenu } from '../../frame/controls/menu/ContextMenu.tsx'
import type { MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useBrowserCredentialsStore } from '../stores/useBrowserCredentialsStore.ts'
import { useBrowserImportDialogStore } from '../stores/useBrowserImportDialogStore.ts'
import { BrowserCredentialEditor, type BrowserCredentialFields } from './BrowserCredentialEditor.tsx'

/**
 * Reads the store at the moment of the call without subscribing. After an await this gives the
 * current state, while values from a render may be out of date.
 */
const credentials = useBrowserCredentialsStore.getState
const findCredential = (id: string) => credentials().credentials.find((credential) => credential.id === id)

export function BrowserPasswordsPage() {
  // Switching to 'advanced' unmounts the list, which discards the search text and any revealed
  // password.
  const [section, setSection] = useState<'passwords' | 'advanced'>('passwords')
  // Undefined means that the editor is closed. A value without an id is a new credential.
  const [editing, setEditing] = useState<BrowserCredentialFields>()
  // Numbers the user's latest add, edit or close. It is a ref because changing it must not cause a
  // render, and a waiting request must be able to read the newest value.
  const lastEdit = useRef(0)
  const hasKeyStore = useHasKeyStore()
  const { error: failure, isLoading } = useCredentialList()

  // Opens the editor once the password has arrived. A failed call rejects to the row, which shows
  // the error.
  const edit = async (id: string) => {
    lastEdit.current += 1
    const request = lastEdit.current
    const { revision } = credentials()
    const credential = findCredential(id)
    if (!credential) return
    const { password } = await callHost('browserGetCredentialPassword', { id })
    // Drops a late answer. If the user chooses Edit on one row (1) and then on another (2), the
    // first answer finds 1 !== 2 and is ignored. A changed revision means that the origin,
    // username and updatedAt read before the wait may no longer fit the password.
    if (request !== lastEdit.current || revision !== credentials().revision) return
    const { origin, username, updatedAt } = credential
    setEditing({ id, updatedAt, origin, username, password })
  }
  const add = () => {
    // Outdates an edit that is still waiting, so its answer can't replace the empty form.
    lastEdit.current += 1
    setEditing({ origin: '', username: '', password: '' })
  }
  const close = () => {
    // Keeps an edit that is still waiting from opening the editor again after it was closed.
    lastEdit.current += 1
    setEditing(undefined)
  }

  // The missing key store is handled apart from a failed load, whose message appears only if there
  // is a key store. The editor copies its initial values just once, so its key remounts it for a
  // different credential. Saving only closes the editor; the list changes when the revision does.
  return (
    <div className="absolute inset-0 overflow-y-auto bg-content">
      <div className="mx-auto flex min-h-full w-full max-w-3xl flex-col gap-4 p-6">
        <header className="flex items-center gap-3">
          <KeyRound aria-hidden className="size-5 text-muted" />
          <h2 className="flex-1 text-base font-semibold">{t('Passwords')}</h2>
          {section === 'passwords' && hasKeyStore && (
            <IconButton label={t('Add password')} onPress={add}>
              <Plus aria-hidden />
            </IconButton>
          )}
        </header>
        <SegmentedTabs
          className="self-start"
          ariaLabel={t('Password manager')}
          active={section}
          onChange={setSection}
          tabs={[
            { id: 'passwords', label: t('Passwords') },
            { id: 'advanced', label: t('Advanced') },
          ]}
        />
        {section === 'advanced' ? (
          <AdvancedSection />
        ) : hasKeyStore && failure !== undefined ? (
          <EmptyState
            icon={KeyRound}
            className="flex-1"
            title={t("The passwords can't be read")}
            description={translateErrorMessage(failure)}
          >
            <Button variant="secondary" onPress={() => credentials().invalidate()}>
              {t('Try again')}
            </Button>
          </EmptyState>
        ) : hasKeyStore ? (
          <CredentialList isLoading={isLoading} onEdit={edit} />
        ) : (
          <EmptyState
            icon={KeyRound}
            className="flex-1"
            title={t("Passwords can't be saved here")}
            description={t('Quorvane found no key store on this computer to protect them.')}
          />
        )}
      </div>
      {editing && (
        <BrowserCredentialEditor
          key={editing.id ?? 'new'}
          initial={editing}
          onClose={close}
          onSaved={() => setEditing(undefined)}
        />
      )}
    </div>
  )
}

/** Whether the host has a system key store. True until the host reports otherwise. */
const useHasKeyStore = () => useSharedSettingsStore((settings) => settings.hostSecretsPlace !== 'file')

/** Loads the credentials, and reloads them whenever the host reports a change. */
function useCredentialList() {
  // Serves twice: as the version that triggers a new load, and as the value that the finished load
  // compares with the store.
  const revision = useBrowserCredentialsStore((state) => state.revision)
  return useLoaded(
    'credentials',
    async () => {
      // If the load starts at revision 3 and the store reaches 4 before the answer, this list is
      // discarded. The load for revision 4 supplies the newer one, so a slow old answer can't
      // overwrite it.
      const list = await callHost('browserListCredentials')
      if (credentials().revision === revision) credentials().setCredentials(list)
    },
    { version: revision },
  )
}

type ListProps = { isLoading: boolean; onEdit: (id: string) => Promise<void> }

function CredentialList({ isLoading, onEdit }: ListProps) {
  const [search, setSearch] = useState('')
  // The credential awaiting confirmation. Undefined closes the dialog.
  const [deleting, setDeleting] = useState<BrowserCredential>()
  // An empty query keeps the whole list, because every text includes the empty string.
  const query = search.trim().toLowerCase()
  // Selecting ids with useShallow avoids a render when a reload brings the same credentials in the
  // same order. The source is optional, so it defaults to an empty string before the search.
  const ids = useBrowserCredentialsStore(
    useShallow((state) =>
      state.credentials
        .filter(({ origin, username, source = '' }) =>
          [origin, username, source].some((text) => text.toLowerCase().includes(query)),
        )
        .map(({ id }) => id),
    ),
  )
  // Separates "no matches" from "nothing saved", and limits the loader to the time before there
  // are credentials to show.
  const hasAny = useBrowserCredentialsStore((state) => state.credentials.length > 0)

  // Closes the dialog first, then marks the row as deleting so that its buttons are disabled
  // during the call. The row isn't removed here: it disappears when the store's list no longer
  // contains it.
  const remove = async () => {
    // Set whenever this runs, because the dialog is open only while a credential is chosen.
    const id = deleting!.id
    setDeleting(undefined)
    credentials().setDeletingId(id)
    await callHost('browserDeleteCredential', { id }).catch(showFailure)
    // Also runs after a failure, which makes the row usable again.
    credentials().setDeletingId(null)
  }
  return (
    <>
      <SearchField label={t('Search passwords')} value={search} onChange={setSearch} />
      {ids.length > 0 ? (
        <ul className="flex flex-col divide-y divide-separator">
          {ids.map((id) => (
            <BrowserCredentialRow
              key={id}
              credentialId={id}
              onEdit={onEdit}
              onDelete={(chosen) => setDeleting(findCredential(chosen))}
            />
          ))}
        </ul>
      ) : isLoading && !hasAny ? (
        // Loading the passwords can take long, because the system asks the user to unlock a locked key store.
        <CenteredLoader />
      ) : (
        <EmptyState
          icon={KeyRound}
          className="flex-1"
          {...(hasAny
            ? { title: t('No matching passwords.') }
            : { title: t('No saved passwords'), description: t('Passwords that you save are listed here.') })}
        />
      )}
      <ConfirmDialog
        isOpen={deleting !== undefined}
        title={t('Delete this password?')}
        body={rich('The saved password for {origin} will be deleted.', { origin: <b>{deleting?.origin}</b> })}
        confirmLabel={t('Delete')}
        onConfirm={() => void remove()}
        onClose={() => setDeleting(undefined)}
      />
    </>
  )
}

/**
 * Has a fixed length, so it doesn't reveal how long the password is.
 */
const MASK = '••••••••'

function BrowserCredentialRow(props: {
  credentialId: string
  onEdit: (id: string) => Promise<void>
  onDelete: (id: string) => void
}) {
  const { credentialId: id, onEdit, onDelete } = props
  // Undefined if the credential has left the store. The row then renders nothing, but only after
  // all its hooks have run.
  const credential = useBrowserCredentialsStore((state) => state.credentials.find((each) => each.id === id))
  const revision = useBrowserCredentialsStore((state) => state.revision)
  const isDeleting = useBrowserCredentialsStore((state) => state.deletingId === id)
  const [isWorking, setWorking] = useState(false)
  // Keeps the revision at which the password was read, so that it can expire.
  const [revealed, setRevealed] = useState<{ password: string; revision: number }>()
  const [menu, setMenu] = useState<MenuPosition>()
  if (!credential) return null
  const { origin, username, source } = credential
  const isBusy = isWorking || isDeleting
  // Hides the password as soon as the revision changes, without an effect. One revealed at
  // revision 3 becomes undefined at revision 4, and the mask returns.
  const shown = revealed?.revision === revision ? revealed.password : undefined

  // Runs one step at a time for this row: its buttons are disabled until the step ends, and a
  // failure is shown here, so the steps needn't catch errors.
  const work = async (step: () => Promise<unknown>) => {
    setWorking(true)
    await step().catch(showFailure)
    setWorking(false)
  }
  const readPassword = async () => (await callHost('browserGetCredentialPassword', { id })).password
  const toggle = () => {
    // Hiding needs no call. The password is also dropped from the state, so showing it again asks
    // the host again.
    if (shown !== undefined) return setRevealed(undefined)
    void work(async () => {
      const password = await readPassword()
      // Compares the revision at the click with the current one, and leaves the mask in place if
      // the credentials changed during the wait.
      if (credentials().revision === revision) setRevealed({ password, revision })
    })
  }
  // Copies without revealing the password on the page. If reading or copying rejects, the success
  // message is skipped and the error is shown instead.
  const copy = () =>
    void work(async () => {
      await copyText(await readPassword())
      toast.success(t('Password copied'))
    })
  // Compares with undefined, so an empty password still counts as shown.
  const isShown = shown !== undefined
  return (
    <li className="flex flex-col gap-1 py-3">
      <div className="flex items-center gap-3">
        <div className="flex min-w-0 flex-1 flex-col">
          <span className="truncate font-medium" title={origin}>
            {origin}
          </span>
          <span className="truncate text-xs text-muted" title={username}>
            {username}
          </span>
          {source && <span className="text-xs text-muted">{t('From {source}', { source })}</span>}
        </div>
        <IconButton
          size="sm"
          label={t('Password actions')}
          isDisabled={isBusy}
          onPress={({ target }) => {
            // Places the menu below the button, starting to its left. A button with its right edge
            // at 600 and its bottom at 200 gives x 440 and y 204.
            const { right, bottom } = target.getBoundingClientRect()
            setMenu({ x: right - 160, y: bottom + 4 })
          }}
        >
          <Ellipsis aria-hidden />
        </IconButton>
        <ContextMenu
          position={menu}
          items={[
            { id: 'edit', label: t('Edit') },
            { id: 'delete', label: t('Delete'), variant: 'danger' },
          ]}
          onAction={(action) => (action === 'edit' ? void work(() => onEdit(id)) : onDelete(id))}
          onClose={() => setMenu(undefined)}
        />
      </div>
      <div className="flex items-center gap-1">
        <code className={`min-w-0 flex-1 font-mono break-all ${isShown ? '' : 'text-muted'}`}>
          {shown ?? MASK}
        </code>
        <IconButton
          size="sm"
          tooltipPlacement="top"
          label={isShown ? t('Hide password') : t('Show password')}
          isDisabled={isBusy}
          onPress={toggle}
        >
          {isShown ? <EyeOff aria-hidden /> : <Eye aria-hidden />}
        </IconButton>
        <IconButton
          size="sm"
          tooltipPlacement="top"
          label={t('Copy password')}
          isDisabled={isBusy}
          onPress={copy}
        >
          <Copy aria-hidden />
        </IconButton>
      </div>
    </li>
  )
}

/**
 * The import is offered even without a key store. Only the note about encryption depends on one,
 * because its text would otherwise be untrue.
 */
function AdvancedSection() {
  const hasKeyStore = useHasKeyStore()
  return (
    <div className="grid gap-3 sm:grid-cols-2">
      <section className="flex flex-col items-start gap-2 rounded-lg border border-border p-4">
        <KeyRound aria-hidden className="size-5 text-muted" />
        <h3 className="font-medium">{t('Import from another browser')}</h3>
        <p className="text-muted">
          {t('Copies passwords and cookies from another browser on this computer.')}
        </p>
        <Button
          size="sm"
          variant="secondary"
          onPress={() => useBrowserImportDialogStore.getState().setOpen(true)}
        >
          {t('Import…')}
        </Button>
      </section>
      {hasKeyStore && (
        <section className="flex flex-col items-start gap-2 rounded-lg border border-border p-4">
          <ShieldCheck aria-hidden className="size-5 text-muted" />
          <h3 className="font-medium">{t('Where passwords are stored')}</h3>
          <p className="text-muted">
            {t("Encrypted on this computer, with a key from your system's key store.")}
          </p>
        </section>
      )}
    </div>
  )
}
