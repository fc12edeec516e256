/*
 * Lets a phone user add a project to a paired host: first choose a mode, then fill in a form,
 * which is turned into a project command and run on that host. `AddSteps` owns the entries of all
 * modes and `AddForm` only edits those it is given, so going back to the list loses nothing.
 * Entries are also kept outside the component through `typedHostProject`, and are forgotten once
 * the sheet closes or the project is added.
 */
import { ChevronLeft, FolderGit2, FolderOpen, FolderPlus } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ProjectCommand } from '../../contracts/records/projects/projectCommand.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { useConfirmBeforeLeaving } from '../../frame/controls/leavePage.ts'
import { SheetMenuList } from '../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { runProjectCommand } from '../../remote/servers/serverActions.ts'
import { projectNameFromCloneSource, validateProjectName } from '../create/projectNames.ts'
import { FolderField } from '../dialogs/FolderField.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { typedHostProject, withoutCredentials } from '../dialogs/typedProject.ts'
import { useSubmission } from '../dialogs/useSubmission.ts'
import { HostFolderBrowserSheet } from './HostFolderBrowserSheet.tsx'

/**
 * `as const` keeps the ids as literal types, so `Mode['id']` is a union that `projectCommandOf`
 * can branch on. The texts are only marked with `msg` here and translated with `t` when shown.
 */
const MODES = [
  { id: 'folder', label: msg('Existing folder'), action: msg('Add'), Icon: FolderOpen },
  { id: 'create', label: msg('New project'), action: msg('Create'), Icon: FolderPlus },
  { id: 'clone', label: msg('Clone a repository'), action: msg('Clone'), Icon: FolderGit2 },
] as const
type Mode = (typeof MODES)[number]

/**
 * What the user has entered. `text` is the name of a new project, or the address of a repository to clone.
 */
type Entries = { folder: string; text: string }
const NO_ENTRIES: Entries = { folder: '', text: '' }

export function AddHostProjectSheet({ desktopId, onClose }: { desktopId: string; onClose: () => void }) {
  // Runs when the sheet is dismissed and also after a successful submission, so the kept entries
  // are dropped in both cases.
  function close() {
    typedHostProject.forget(desktopId)
    onClose()
  }
  return (
    <MobileSheet label={t('Add a project')} onClose={close}>
      <AddSteps desktopId={desktopId} onDone={close} />
    </MobileSheet>
  )
}

function AddSteps({ desktopId, onDone }: { desktopId: string; onDone: () => void }) {
  // Read once on mounting. From then on the state below is the source, and `useKept` receives what
  // it holds.
  const [typed] = useState(() => typedHostProject.read(desktopId))
  // A missing or unknown mode id gives undefined, which shows the list of modes.
  const [mode, setMode] = useState(() => MODES.find(({ id }) => id === typed?.mode))
  // Each mode has its own entries, so an address typed for a clone doesn't turn up as the name of
  // a new project.
  const [entries, setEntries] = useState<Partial<Record<Mode['id'], Entries>>>(typed?.entries ?? {})
  const { clone } = entries
  // Only the copy to be kept goes through `withoutCredentials`. The field and the command go on
  // using the address as it was typed.
  const kept = clone ? { ...entries, clone: { ...clone, text: withoutCredentials(clone.text) } } : entries
  // Passes undefined while the list of modes is shown or nothing has been entered in the current
  // mode.
  typedHostProject.useKept(desktopId, mode && entries[mode.id] ? { mode: mode.id, entries: kept } : undefined)
  // Text in any mode counts, even one that isn't open now. A chosen folder or mere spaces don't,
  // as they cost little to enter again.
  useConfirmBeforeLeaving(Object.values(entries).some(({ text }) => text.trim() !== ''))
  const chooseAgain = () => setMode(undefined)
  // The back button closes what was registered last, so register the form after the sheet that contains it.
  // This needs an extra frame if the form is open from the start. The button then returns to the list of
  // modes first, and closes the sheet after that.
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    const frame = requestAnimationFrame(() => setOpen(true))
    return () => cancelAnimationFrame(frame)
  }, [])
  useClosedByBack(isOpen && mode !== undefined, chooseAgain)
  return (
    <>
      <div className="m-sheet-head flex items-center gap-1">
        {mode && (
          <IconButton label={t('Back')} tooltip={false} className="-ml-2" onPress={chooseAgain}>
            <ChevronLeft />
          </IconButton>
        )}
        {t('Add a project')}
      </div>
      {mode ? (
        <AddForm
          desktopId={desktopId}
          mode={mode}
          entries={entries[mode.id] ?? NO_ENTRIES}
          onChange={(changed) => setEntries({ ...entries, [mode.id]: changed })}
          onDone={onDone}
        />
      ) : (
        <SheetMenuList
          entries={MODES.map(({ id, label, Icon }) => ({ id, label: t(label), icon: <Icon /> }))}
          onChoose={(chosen) => setMode(MODES.find(({ id }) => id === chosen))}
        />
      )}
    </>
  )
}

type FormProps = {
  desktopId: string
  mode: Mode
  entries: Entries
  onChange: (entries: Entries) => void
  onDone: () => void
}

function AddForm({ desktopId, mode, entries, onChange, onDone }: FormProps) {
  const [isBrowsing, setBrowsing] = useState(false)
  const submission = useSubmission(t("The project couldn't be created."), onDone)
  // Derived anew on each render, so the button and the name check always match the current
  // entries.
  const command = projectCommandOf(mode.id, entries)
  // Only the commands that create a folder have `parentPath`. The name is checked for these,
  // including one derived from a repository address; an existing folder needs no check.
  const nameError = command && 'parentPath' in command ? validateProjectName(command.name) : undefined
  const isExisting = mode.id === 'folder'
  // Shared by the two text fields. Spreading the entries keeps the chosen folder when the text
  // changes.
  const textField = { value: entries.text, onChange: (text: string) => onChange({ ...entries, text }) }
  function submit() {
    if (command) submission.submit(() => runProjectCommand(desktopId, command))
  }
  return (
    <div className="flex flex-col gap-3 overflow-y-auto px-4 pb-1">
      <FolderField
        label={t(isExisting ? 'Folder' : 'Parent folder')}
        path={entries.folder}
        onPress={() => setBrowsing(true)}
      />
      {mode.id === 'create' && <TextField {...textField} label={t('Project name')} />}
      {mode.id === 'clone' && (
        <TextField
          {...textField}
          label={t('Repository address')}
          placeholder={t('https://…')}
          inputMode="url"
        />
      )}
      <FormError text={nameError ?? submission.error} />
      <Button
        fullWidth
        size="lg"
        isDisabled={!command || nameError !== undefined}
        isPending={submission.isBusy}
        onPress={submit}
      >
        {t(mode.action)}
      </Button>
      {isBrowsing && (
        <HostFolderBrowserSheet
          desktopId={desktopId}
          title={t(isExisting ? 'Choose a folder' : 'Choose the parent folder')}
          initialPath={entries.folder}
          onSelect={(folder) => onChange({ ...entries, folder })}
          onClose={() => setBrowsing(false)}
        />
      )}
    </div>
  )
}

/** Returns undefined while a required field is empty. */
function projectCommandOf(mode: Mode['id'], { folder, text }: Entries): ProjectCommand | undefined {
  // For example, mode "create" with the folder "/work" and the text " shop " gives a command with
  // `parentPath` "/work" and `name` "shop". In the mode "folder", the name isn't used.
  const name = mode === 'clone' ? projectNameFromCloneSource(text) : text.trim()
  if (!folder) return undefined
  if (mode === 'folder') return { kind: 'add-existing', path: folder }
  // Comes after the case "folder", which needs no name. For a clone, this also holds the command
  // back while no name can be derived from the address.
  if (!name) return undefined
  if (mode === 'create') return { kind: 'create', parentPath: folder, name }
  return { kind: 'clone', parentPath: folder, name, source: { kind: 'url', url: text.trim() } }
}
