/*
 * Edits the text, pin state and place of one memory in a modal, for both new and stored memories.
 * It starts from kept input if there is some, otherwise from the entry, and keeps what the user
 * types until the dialog that owns it forgets it. Nothing is saved here: submit turns the draft
 * and the chosen place into the edited fields and passes them to onSubmit, and the owner reports
 * back through isSaving and error.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import type { MemoryEntry } from '../../../contracts/records/extensions/memory.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { t } from '../../../frame/text/t.ts'
import { focusAtEnd } from '../../../frame/util/focusAtEnd.ts'
import { useEdit } from '../../../frame/util/useEdit.ts'
import { devicePlatform } from '../../../runtime/bridge.ts'
import {
  type EditedMemory,
  GLOBAL_MEMORIES,
  type MemoryProject,
  UNRESOLVED_PROJECT,
  unknownProjectLabel,
} from './memoryPlaces.ts'
import { type NewMemory, typedMemory } from './typedMemory.ts'
import { isSubmitChord } from '../../../frame/util/isComposing.ts'

type Props = {
  formPlace: string
  /** The memory as it was when the editor opened. */
  opened: NewMemory | MemoryEntry
  /** The current state of the memory. Undefined for a new one. */
  entry: MemoryEntry | undefined
  projects: readonly MemoryProject[]
  /**
   * Preselects the place of a new memory. A stored one uses its own project instead.
   */
  defaultProjectId: string | undefined
  /**
   * Locks the modal and blocks submitting until the owner has an answer.
   */
  isSaving: boolean
  error: string | undefined
  /**
   * Receives the trimmed text and a real project id or null, not the internal ids of the place
   * select.
   */
  onSubmit: (edited: EditedMemory) => void
  onClose: () => void
}

export function MemoryEntryEditor(props: Props) {
  const { formPlace, opened, entry, projects, defaultProjectId, isSaving, error, onSubmit, onClose } = props
  // Read once, on the first render. The input kept further below goes to the same form place and
  // must not flow back in as a starting value.
  const [typed] = useState(() => typedMemory.read(formPlace))
  // Has three outcomes: undefined for all projects, null for a project memory without a project
  // id, and otherwise the id.
  const ownProjectId = entry
    ? entry.scope === 'project'
      ? (entry.projectId ?? null)
      : undefined
    : defaultProjectId
  const isKnown = projects.some(({ id }) => id === ownProjectId)
  // For example, with only project "near" in the list, a memory of "near" starts there, one of
  // "far" or with a null id starts as unresolved, and one without a project starts as global. The
  // assertion holds because a known id was found among the projects.
  const initial = ownProjectId === undefined ? GLOBAL_MEMORIES : isKnown ? ownProjectId! : UNRESOLVED_PROJECT
  // A place that was kept with unsaved input wins over the derived one.
  const [place, setPlace] = useState(typed?.place ?? initial)
  // The user edits the summary, not the body. What happens to a longer body is decided in
  // toSavedMemory.
  const { draft, setDraft, isEdited, begun } = useEdit(
    { text: entry?.summary ?? '', pinned: entry?.pinned ?? false },
    typed?.edit,
  )
  // Stores the opened memory along with the edit, because the dialog reads it to know which editor
  // to open again. The place is kept only together with an edit that has begun.
  typedMemory.useKept(formPlace, begun && { of: opened, edit: begun, place })
  const { text, pinned } = draft
  const field = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    // Don't use `autoFocus`. The dialog below this one takes the focus back until it is inert.
    const frame = requestAnimationFrame(() => focusAtEnd(field.current))
    return () => cancelAnimationFrame(frame)
  }, [])
  // The unresolved place is offered only to a memory that starts there, so nobody can move another
  // one into it. Without projects just one place remains, and the select is left out. It is
  // disabled for stored memories, whose place therefore stays as it is.
  const places = [
    { id: GLOBAL_MEMORIES, label: t('Everywhere') },
    ...(initial === UNRESOLVED_PROJECT ? [{ id: UNRESOLVED_PROJECT, label: unknownProjectLabel() }] : []),
    ...projects.map(({ id, name }) => ({ id, label: name })),
  ]
  // Text made only of spaces or line breaks counts as empty.
  const canSubmit = !isSaving && text.trim() !== ''
  const keys = devicePlatform() === 'darwin' ? '⌘⏎' : t('Ctrl+Enter')

  // Checks canSubmit itself, because the key chord gets here without passing the disabled button.
  // An unresolved place is turned back into the memory's own project id, so that editing the text
  // doesn't lose it.
  function submit(): void {
    if (!canSubmit) return
    onSubmit({
      summary: text.trim(),
      pinned,
      scope: place === GLOBAL_MEMORIES ? 'global' : 'project',
      projectId:
        place === GLOBAL_MEMORIES ? null : place === UNRESOLVED_PROJECT ? (ownProjectId ?? null) : place,
    })
  }
  function handleKey(event: KeyboardEvent): void {
    if (!isSubmitChord(event)) return
    // Keeps the chord from also acting on the text area, such as by adding a line break.
    event.preventDefault()
    submit()
  }

  return (
    <Modal
      isOpen
      isLocked={isSaving}
      isEdited={isEdited}
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={entry ? t('Edit memory') : t('New memory')}
      footer={
        <>
          <span className="mr-auto text-xs text-muted max-sm:hidden">
            {entry ? t('{keys} to save', { keys }) : t('{keys} to add', { keys })}
          </span>
          <Button variant="ghost" isDisabled={isSaving} onPress={onClose}>
            {t('Cancel')}
          </Button>
          <Button isPending={isSaving} isDisabled={!canSubmit} onPress={submit}>
            {entry ? t('Save') : t('Add')}
          </Button>
        </>
      }
    >
      <div className="space-y-3">
        <TextArea
          ref={field}
          autoSize
          fullWidth
          className="min-h-[6lh]"
          maxRows={12}
          aria-label={t('What to remember')}
          placeholder={t('Write a test before you fix a bug.')}
          value={text}
          onChange={(event) => setDraft({ ...draft, text: event.target.value })}
          onKeyDown={handleKey}
        />
        {places.length > 1 && (
          <Select
            fullWidth
            label={t('Applies to')}
            options={places}
            value={place}
            isDisabled={isSaving || entry !== undefined}
            onChange={setPlace}
          />
        )}
        <SwitchLabel isSelected={pinned} onChange={(isPinned) => setDraft({ ...draft, pinned: isPinned })}>
          {t('Pin: agents always read it first')}
        </SwitchLabel>
        <FormError text={error} />
      </div>
    </Modal>
  )
}
