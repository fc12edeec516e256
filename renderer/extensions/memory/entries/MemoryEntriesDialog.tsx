/*
 * Shows the memories of one host in a modal with search, filter, pinning and deletion, and opens a
 * second modal above it for writing or changing one. A polled read supplies the list. Each change
 * is sent as a command, and then both the list and the opener are refreshed. Pinning and deleting
 * run through change, while the editor's text runs through save, which first compares it with the
 * newest stored version. The editor state decides whether the second modal exists, and unsaved
 * input kept under formPlace opens it again on the next mount.
 */
import { Brain, Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { mergeEdit } from '../../../contracts/helpers/mergeEdit.ts'
import type { MemoryCommand, MemoryEntry } from '../../../contracts/records/extensions/memory.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { readMemoryEntries, runMemoryCommand } from '../runMemoryCommand.ts'
import { syncMemoryAcrossEnvironments } from '../sync/syncMemory.ts'
import { MemoryEntryEditor } from './MemoryEntryEditor.tsx'
import { MemoryEntryRow } from './MemoryEntryRow.tsx'
import {
  ALL_MEMORIES,
  editedPart,
  buildMemoryProjectOptions,
  type EditedMemory,
  filterIdOf,
  matchMemories,
  memoryFilterOptions,
  toSavedMemory,
  unknownProjectLabel,
} from './memoryPlaces.ts'
import { memoryFormPlace, type NewMemory, typedMemory } from './typedMemory.ts'

type Props = {
  /**
   * Undefined selects the projects that have no remote server. Only then is a change followed by a
   * sync across environments.
   */
  connectionKey: string | undefined
  /**
   * Shows only the memories that agents receive in this project, including those for all projects. The id is
   * the one that the host uses.
   */
  projectId: string | undefined
  /**
   * Awaited after a change, where a failure appears as an error above the list. On closing, a
   * failure is ignored.
   */
  onChanged: () => Promise<unknown>
  onClose: () => void
}

/**
 * One shared array, so that the selector below returns the same reference while the host has no
 * projects. A new array per call would look like a change to a hook that compares by reference.
 */
const NO_PROJECTS: never[] = []
const READ_EVERY_MS = 5000

/** Lists the agents' memories, and lets the user edit them. Remount it for another host or project. */
export function MemoryEntriesDialog({ connectionKey, projectId, onChanged, onClose }: Props) {
  // Used both for the polled list and for findNewest, so a save compares against the same project
  // selection that the list shows.
  const read = () => readMemoryEntries(connectionKey, projectId)
  const {
    value: entries,
    error: readError,
    reload,
  } = useLoaded<readonly MemoryEntry[]>(
    [connectionKey, projectId],
    read,
    // Poll, because agents and other windows also add memories, and no event reports that.
    { pollMs: READ_EVERY_MS },
  )
  // Stays visible until the next change or save starts, because only those clear it.
  const [actionError, setError] = useState<string>()
  // A failed read is shown only while there is no list yet. If a later poll fails, the loaded
  // entries stay on screen without an error.
  const error =
    actionError ?? (readError !== undefined && !entries ? translateErrorMessage(readError) : undefined)
  const [query, setQuery] = useState('')
  const [chosenFilter, setFilter] = useState(ALL_MEMORIES)
  const formPlace = memoryFormPlace(connectionKey, projectId)
  // Undefined means closed, an object with newId means a memory that isn't stored yet, and an
  // entry means editing. The code below tells the last two apart by testing for newId.
  const [editor, setEditor] = useState<NewMemory | MemoryEntry>()
  useEffect(() => {
    // Open the editor after the list. If both opened together, the list's dialog would make the editor inert.
    const frame = requestAnimationFrame(() => setEditor(typedMemory.read(formPlace)?.of))
    // Without this, a frame requested for the previous place could still open its editor after the
    // place changed or the dialog closed.
    return () => cancelAnimationFrame(frame)
  }, [formPlace])
  const [isSaving, setSaving] = useState(false)
  // Kept apart from actionError because it is shown inside the editor, next to the text that
  // wasn't saved.
  const [saveError, setSaveError] = useState<string>()

  const projects = buildMemoryProjectOptions({
    projects: useAppStore((state) => state.projects),
    connectionKey,
    hostProjects: remoteServers(({ runtime }) => runtime[connectionKey ?? '']?.projects ?? NO_PROJECTS),
    isRemoteSession: isRemoteHttpWebsocketTransport(),
    onlyId: projectId,
  })
  // The first two options are always all memories and the global ones, so the select is rendered
  // only from a third option on.
  const filters = memoryFilterOptions(entries ?? [], projects, projectId)
  // An option can disappear with a poll, for example when the last memory of an unknown project is
  // deleted. Falling back here, instead of changing the state, avoids an empty list under a filter
  // that can't be seen, and the choice returns if the option does.
  const filter = filters.some(({ id }) => id === chosenFilter) ? chosenFilter : ALL_MEMORIES
  // Global memories give undefined, which the row shows as "Everywhere". A project missing from
  // the options gets the general label instead of its raw id.
  const projectLabelOf = (entry: MemoryEntry) =>
    entry.scope === 'global'
      ? undefined
      : (projects.find(({ id }) => id === entry.projectId)?.name ?? unknownProjectLabel())
  const shown = matchMemories(entries ?? [], {
    filter,
    query,
    labelOf: (entry) => projectLabelOf(entry) ?? '',
  })
  // Decides whether the title shows one count or two, for example "3 / 10" when 3 of 10 entries
  // match.
  const isFiltered = query.trim() !== '' || filter !== ALL_MEMORIES

  // Waits for the list and the opener, but not for the sync, which may finish later. The sync
  // reads the list a second time only if it changed something, and its failure is reported
  // although the change itself was already stored.
  async function readAgain(): Promise<void> {
    await Promise.all([reload(), onChanged()])
    if (connectionKey) return
    syncMemoryAcrossEnvironments()
      .then(async ({ changed }) => changed && reload())
      .catch((reason: unknown) => setError(translateErrorMessage(reason)))
  }

  // Runs prepare inside the try, so that a failed read while building the command is reported in
  // the same way as a failed command.
  async function change(prepare: () => MemoryCommand | Promise<MemoryCommand>): Promise<void> {
    setError(undefined)
    try {
      await runMemoryCommand(connectionKey, await prepare())
      await readAgain()
    } catch (reason) {
      setError(translateErrorMessage(reason))
      // Another window may have changed the list, which makes the command fail, so read the list again.
      ignoreFailure(readAgain())
    }
  }

  /** Reads the memory again, because it may have been changed elsewhere. */
  const findNewest = async (entry: MemoryEntry) => (await read()).find(({ id }) => id === entry.id)

  // Builds on the newest stored version, so that text changed elsewhere isn't overwritten by an
  // old row. The new pin state is the opposite of what the row showed: if another window has
  // already pinned the memory, pressing Pin still leaves it pinned.
  async function pin(entry: MemoryEntry): Promise<MemoryCommand> {
    return { action: 'save', entry: { ...((await findNewest(entry)) ?? entry), pinned: !entry.pinned } }
  }

  /** Returns the latest state of a memory. The editor shows this until the user changes something. */
  const shownInEditor = (opened: MemoryEntry) => entries?.find(({ id }) => id === opened.id) ?? opened

  async function save(edited: EditedMemory): Promise<void> {
    // The keyboard can trigger a save as well as the button, so a second one is dropped while the
    // first is running.
    if (!editor || isSaving) return
    // This is the version from when the editor opened. It serves as the baseline for detecting
    // changes made elsewhere, and is undefined for a new memory.
    const entry = 'newId' in editor ? undefined : editor
    // The polled version that the editor was given, which can be newer than the opened one. It
    // tells what the user changed, as opposed to what a poll brought in.
    const seen = entry && shownInEditor(entry)
    setSaving(true)
    setError(undefined)
    setSaveError(undefined)
    try {
      const newest = entry && (await findNewest(entry))
      // The body reveals a change since opening. If the stored summary already equals the
      // submitted one, there is nothing to decide.
      const isChangedMeanwhile = newest && newest.body !== entry.body && newest.summary !== edited.summary
      // Stops only if the user changed the text too. With "A" opened, "B" stored and "C" typed,
      // the save ends here, and "B" becomes the opened version, so the next save finds no
      // difference and goes through. If the user only switched the pin, the text still equals the
      // seen one and the versions are merged below.
      if (isChangedMeanwhile && edited.summary !== seen?.summary) {
        // The memory was changed elsewhere. Keep the user's text in the editor, and let them decide: if they
        // save again, it replaces the other change.
        setEditor(newest)
        setSaveError(
          t('This memory has changed in the meantime. Save again to replace it: {text}', {
            text: newest.summary,
          }),
        )
        setSaving(false)
        return
      }
      // A new memory takes its id from newId, as toSavedMemory returns none without an entry. If a
      // memory is no longer in the list, newest is undefined and the opened version is used as the
      // base.
      await runMemoryCommand(connectionKey, {
        action: 'save',
        entry: {
          ...('newId' in editor && { id: editor.newId }),
          ...toSavedMemory(
            seen && newest ? mergeEdit(editedPart(seen), edited, editedPart(newest)) : edited,
            newest ?? entry,
          ),
        },
      })
    } catch (reason) {
      setSaveError(translateErrorMessage(reason))
      // The editor stays open with its text, so the user can try again.
      setSaving(false)
      return
    }
    if (!entry) {
      // Reset the search and filter, so that they don't hide the new entry.
      setQuery('')
      // The filter may stay if the new memory belongs to it. With "project:a" chosen, a memory for
      // project a keeps the filter, and a global one resets it.
      if (filter !== filterIdOf(edited)) setFilter(ALL_MEMORIES)
    }
    // Closes before the list is read again. The memory is stored by now, so a failed refresh
    // belongs above the list and must not invite a second save.
    closeEditor()
    setSaving(false)
    await readAgain().catch((reason: unknown) => setError(translateErrorMessage(reason)))
  }

  function closeEditor(): void {
    // Drops the kept input too. Otherwise the effect above would open the editor again the next
    // time this list is shown.
    typedMemory.forget(formPlace)
    setEditor(undefined)
    setSaveError(undefined)
  }

  const addButton = (
    <Button onPress={() => setEditor({ newId: crypto.randomUUID() })}>
      <Plus />
      {t('Add')}
    </Button>
  )
  return (
    <>
      <Modal
        isOpen
        size="lg"
        isKeyboardDismissDisabled={editor !== undefined}
        onOpenChange={(isOpen) => {
          if (isOpen) return
          onClose()
          // This dialog may have loaded changes from other windows, so also refresh the page that opened it.
          ignoreFailure(onChanged())
        }}
        title={
          <span className="flex items-baseline gap-2">
            {t('Memories')}
            {entries && (
              <span className="text-xs font-normal text-muted tabular-nums">
                {isFiltered ? `${shown.length} / ${entries.length}` : entries.length}
              </span>
            )}
          </span>
        }
      >
        <div className="flex h-[min(60dvh,32rem)] flex-col gap-3">
          <FormError text={error} />
          <div className="flex flex-wrap items-center gap-2">
            <SearchField
              className="min-w-40 flex-1"
              label={t('Search memories')}
              value={query}
              onChange={setQuery}
            />
            {filters.length > 2 && (
              <Select
                aria-label={t('Show')}
                className="min-w-40 max-w-full"
                options={filters}
                value={filter}
                onChange={setFilter}
              />
            )}
            {addButton}
          </div>
          {!entries && !error && <CenteredLoader />}
          {entries?.length === 0 && (
            <EmptyState
              icon={Brain}
              title={t('Nothing remembered yet')}
              description={t('Add what every agent should know before it starts.')}
            />
          )}
          {entries && entries.length > 0 && shown.length === 0 && (
            <EmptyState title={t('No matching memories.')}>
              <Button
                variant="secondary"
                onPress={() => {
                  setQuery('')
                  setFilter(ALL_MEMORIES)
                }}
              >
                {filter === ALL_MEMORIES ? t('Clear search') : t('Show all')}
              </Button>
            </EmptyState>
          )}
          {shown.length > 0 && (
            <ul className="min-h-0 flex-1 overflow-y-auto">
              {shown.map((entry) => (
                <MemoryEntryRow
                  key={entry.id}
                  entry={entry}
                  projectLabel={projectLabelOf(entry)}
                  onEdit={() => setEditor(entry)}
                  onPin={() => void change(() => pin(entry))}
                  onDelete={() =>
                    void change(() => ({ action: 'delete', id: entry.id, ...(projectId && { projectId }) }))
                  }
                />
              ))}
            </ul>
          )}
        </div>
      </Modal>
      {editor && (
        <MemoryEntryEditor
          formPlace={formPlace}
          opened={editor}
          entry={'newId' in editor ? undefined : shownInEditor(editor)}
          projects={projects}
          defaultProjectId={projectId ?? projects.find(({ id }) => filter === `project:${id}`)?.id}
          isSaving={isSaving}
          error={saveError}
          onSubmit={(edited) => void save(edited)}
          onClose={closeEditor}
        />
      )}
    </>
  )
}
