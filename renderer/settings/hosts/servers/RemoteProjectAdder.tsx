/*
 * Offers three buttons and, once one is pressed, the form for that way of adding a project. The
 * mode and the fields together determine a project command, and without a command the form can't
 * be submitted. The input is also kept outside the component under the connection key, so a
 * reopened dialog starts with it until the project has been added or the user cancels.
 */
import { FolderGit2, FolderOpen, FolderPlus, X } from 'lucide-react'
import { useState } from 'react'
import { shallow } from 'zustand/shallow'
import type { ProjectCommand } from '../../../contracts/records/projects/projectCommand.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { bringIntoScrollArea } from '../../../frame/util/bringIntoScrollArea.ts'
import { useAsyncOperation } from '../../../frame/util/useAsyncOperation.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { projectNameFromCloneSource, validateProjectName } from '../../../projects/create/projectNames.ts'
import { FolderField } from '../../../projects/dialogs/FolderField.tsx'
import { RemoteHostFolderPicker } from '../../../projects/dialogs/MachineFolderPicker.tsx'
import { typedHostProjectFields, withoutCredentials } from '../../../projects/dialogs/typedProject.ts'
import { PageTextField } from './PageTextField.tsx'

type Mode = 'folder' | 'create' | 'clone'
/**
 * Holds the inputs of all three modes in one record. Creating and cloning each have their own
 * parent folder.
 */
type Fields = { folder: string; createParent: string; name: string; cloneParent: string; address: string }

const EMPTY: Fields = { folder: '', createParent: '', name: '', cloneParent: '', address: '' }
/**
 * Tells which field holds the folder of a mode, so that the folder field, the picker and the
 * command builder can share their code. For clone, this is cloneParent.
 */
const FOLDER_FIELDS = { folder: 'folder', create: 'createParent', clone: 'cloneParent' } as const

/** Adds a project on a paired host: an existing folder, a new one, or a clone. */
export function RemoteProjectAdder({
  connectionKey,
  isOnline,
}: {
  connectionKey: string
  isOnline: boolean
}) {
  // Reads the kept input only on mount. From then on, the state below is the source and the kept
  // copy follows it.
  const [typed] = useState(() => typedHostProjectFields.read(connectionKey))
  const [mode, setMode] = useState<Mode | undefined>(typed?.mode)
  const [fields, setFields] = useState(typed?.fields ?? EMPTY)
  // The address goes through withoutCredentials only for the copy that outlives the form. The
  // command uses the address as the user typed it.
  const kept = { ...fields, address: withoutCredentials(fields.address) }
  // Passes undefined while no form is open or the fields are untouched. A shallow comparison is
  // enough because each field is a string.
  typedHostProjectFields.useKept(
    connectionKey,
    mode && !shallow(fields, EMPTY) ? { mode, fields: kept } : undefined,
  )
  const [isBrowsing, setBrowsing] = useState(false)
  const { busy, error, run } = useAsyncOperation()
  const command = mode && projectCommandOf(mode, fields)
  // Only the commands for creating and cloning have a parentPath. When cloning, the checked name
  // is derived from the address, so this error can appear although the form has no name field.
  const nameError = command && 'parentPath' in command ? validateProjectName(command.name) : undefined
  // Starts from the fields of this render. Put changes that belong together in one patch, because
  // a second call in the same event would undo the first.
  const change = (patch: Partial<Fields>) => setFields({ ...fields, ...patch })

  // Used both after success and by the Cancel button.
  function end(): void {
    // Clear the stored input, too. If the user has closed the dialog while the project was being added, the
    // dialog would open with the same input again.
    typedHostProjectFields.forget(connectionKey)
    setMode(undefined)
    setFields(EMPTY)
  }
  function submit(): void {
    // Enter in a text field calls this directly, so the conditions that block the button are
    // checked here, too.
    if (!command || nameError || busy) return
    run(async () => {
      await useRemoteServersStore.getState().runProjectCommand(connectionKey, command)
      // Reached only if the command succeeds. After a failure, the form stays open with its input
      // and shows the error.
      end()
    })
  }

  if (!mode) {
    return (
      <div className="flex flex-col gap-2">
        <div className="flex flex-wrap gap-2">
          <Button variant="secondary" isDisabled={!isOnline} onPress={() => setMode('folder')}>
            <FolderOpen />
            {t('Add folder')}
          </Button>
          <Button variant="secondary" isDisabled={!isOnline} onPress={() => setMode('create')}>
            <FolderPlus />
            {t('New project')}
          </Button>
          <Button variant="secondary" isDisabled={!isOnline} onPress={() => setMode('clone')}>
            <FolderGit2 />
            {t('Clone')}
          </Button>
        </div>
        {!isOnline && <p className="text-xs text-muted">{t('Connect to the host to add projects.')}</p>}
      </div>
    )
  }
  const folderField = FOLDER_FIELDS[mode]
  const actions = { folder: t('Add'), create: t('Create'), clone: t('Clone') }
  return (
    // The form opens at the end of a long dialog and is taller than the buttons that it replaces, so scroll
    // it into view.
    <div ref={bringIntoScrollArea} className="flex flex-col gap-2">
      <FolderField
        label={mode === 'folder' ? t('Folder') : t('Parent folder')}
        path={fields[folderField]}
        onPress={() => setBrowsing(true)}
      />
      <div className="flex items-center gap-2">
        {mode === 'create' && (
          <PageTextField
            ariaLabel={t('Project name')}
            placeholder={t('Project name')}
            value={fields.name}
            onChange={(name) => change({ name })}
            onEnter={submit}
          />
        )}
        {mode === 'clone' && (
          <PageTextField
            ariaLabel={t('Repository address')}
            placeholder="https://github.com/owner/repository"
            inputMode="url"
            value={fields.address}
            onChange={(address) => change({ address })}
            onEnter={submit}
          />
        )}
        <Button isDisabled={!command || nameError !== undefined} isPending={busy} onPress={submit}>
          {actions[mode]}
        </Button>
        <IconButton label={t('Cancel')} isDisabled={busy} onPress={end}>
          <X />
        </IconButton>
      </div>
      <FormError text={nameError ?? error} />
      {isBrowsing && (
        <RemoteHostFolderPicker
          desktopId={connectionKey}
          title={t('Choose a folder')}
          initialPath={fields[folderField]}
          onSelect={(path) => change({ [folderField]: path })}
          onClose={() => setBrowsing(false)}
        />
      )}
    </div>
  )
}

/** Returns undefined while a field is missing. */
function projectCommandOf(mode: Mode, fields: Fields): ProjectCommand | undefined {
  // A folder that consists only of spaces counts as missing.
  const folder = fields[FOLDER_FIELDS[mode]].trim()
  if (!folder) return undefined
  // An existing folder needs no name, so this mode returns before the name is checked.
  if (mode === 'folder') return { kind: 'add-existing', path: folder }
  const url = fields.address.trim()
  // If no name can be derived from the address, there is no command, just as with an empty name
  // when creating.
  const name = mode === 'create' ? fields.name.trim() : projectNameFromCloneSource(url)
  if (!name) return undefined
  const place = { parentPath: folder, name }
  // For example, the parent folder "/srv " and the name "demo" give a create command with the
  // parentPath "/srv" and the name "demo". A clone command also contains the trimmed address as
  // its source.
  return mode === 'create'
    ? { kind: 'create', ...place }
    : { kind: 'clone', ...place, source: { kind: 'url', url } }
}
