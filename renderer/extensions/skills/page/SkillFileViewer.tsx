import { type ComponentType, useState } from 'react'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import type { SkillEntry } from '../../../contracts/records/extensions/skill.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { typedSkillFile } from './typedSkillFile.ts'

const MarkdownPreview: ComponentType<{ content: string; compact?: boolean }> = createDeferredComponent(() =>
  import('../../../timeline/markdown/MarkdownPreview.tsx').then((module) => module.MarkdownPreview),
)

type Props = {
  formPlace: string
  targetId: string
  skill: SkillEntry
  name: string
  /** The skill's folder. */
  location: ProjectLocation
  connectionKey: string | undefined
  onClose: () => void
  onSaved: () => void
}

type File = { content: string; modifiedAtMs: number }

/** Shows a skill's file, and lets the user edit it. Remount it for another skill. */
export function SkillFileViewer(props: Props) {
  const { formPlace, targetId, skill, name, location, connectionKey, onClose, onSaved } = props
  const { skillFilePath } = skill
  const [view, setView] = useState<'rendered' | 'raw'>('rendered')
  const [typed] = useState(() => typedSkillFile.read(formPlace))
  const [draft, setDraft] = useState(typed?.draft)
  /**
   * The file's modification time when the user began an edit that was restored after a reload. For all other
   * edits, that of the loaded file applies.
   */
  const [writtenAtMs, setWrittenAtMs] = useState(typed?.modifiedAtMs)
  const [isSaving, setSaving] = useState(false)
  const [saveError, setSaveError] = useState<string>()
  const [wasEdited, setWasEdited] = useState(false)
  const request = { projectLocation: location, absolutePath: skillFilePath }

  async function read(): Promise<File | 'unreadable'> {
    const { status, content, modifiedAtMs } = await callHostByKey(connectionKey, 'readExternalFile', request)
    return status === 'ready' && content !== undefined ? { content, modifiedAtMs } : 'unreadable'
  }
  const { value, error: readError, change } = useLoaded<File | 'unreadable'>([connectionKey, request], read)
  const file = readError === undefined ? value : 'unreadable'

  function endEdit(): void {
    setDraft(undefined)
    setWrittenAtMs(undefined)
    setSaveError(undefined)
  }

  function finish(saved: File): void {
    change(saved)
    endEdit()
    onSaved()
  }

  async function save(): Promise<void> {
    if (draft === undefined || file === undefined || file === 'unreadable') return
    const written = file.content.includes('\r\n') ? draft.replaceAll('\n', '\r\n') : draft
    setSaving(true)
    setSaveError(undefined)
    try {
      const { modifiedAtMs } = await callHostByKey(connectionKey, 'writeExternalFile', {
        ...request,
        content: written,
        baseModifiedAtMs: writtenAtMs ?? file.modifiedAtMs,
      })
      finish({ content: written, modifiedAtMs })
    } catch (error) {
      const isChanged = isRecord(error) && error.code === 'file_changed'
      const newest = isChanged ? await read().catch(() => 'unreadable' as const) : 'unreadable'
      if (newest === 'unreadable') setSaveError(translateErrorMessage(error))
      // An earlier attempt has already saved this text, but its answer was lost. So there is nothing left to
      // save.
      else if (newest.content === written) finish(newest)
      else {
        // The file was changed elsewhere. Keep the user's text in the editor, and let them decide: if they
        // save again, it replaces the other change.
        change(newest)
        setWrittenAtMs(newest.modifiedAtMs)
        setSaveError(
          t('This skill has changed in the meantime. Save again to replace it, or cancel to see it.'),
        )
      }
    }
    setSaving(false)
  }

  const isLoaded = file !== undefined && file !== 'unreadable'
  const isEditing = draft !== undefined
  const isEdited = isEditing && isLoaded && draft !== asTyped(file.content)
  typedSkillFile.useKept(
    formPlace,
    // While the file is loading, keep the user's stored input, because it can't be compared with the file's
    // text yet.
    isEdited
      ? { skill, targetId, draft, modifiedAtMs: writtenAtMs ?? file.modifiedAtMs }
      : isLoaded
        ? undefined
        : typed,
  )
  return (
    <Modal
      isOpen
      size="lg"
      onOpenChange={(isOpen) => !isOpen && onClose()}
      isEdited={isEdited}
      isLocked={isSaving}
      title={
        <span className="flex min-w-0 flex-col">
          <span className="truncate">{name}</span>
          <span className="truncate text-xs font-normal text-muted" title={skillFilePath}>
            {skillFilePath}
          </span>
        </span>
      }
      footer={
        isLoaded && (
          <div className="flex w-full flex-wrap items-center gap-2">
            <div className="min-w-0 flex-1">
              <FormError text={saveError} />
            </div>
            {isEditing ? (
              <>
                <Button variant="ghost" isDisabled={isSaving} onPress={endEdit}>
                  {t('Cancel')}
                </Button>
                <Button isPending={isSaving} isDisabled={isSaving} onPress={() => void save()}>
                  {t('Save')}
                </Button>
              </>
            ) : (
              <>
                <SegmentedTabs
                  ariaLabel={t('View')}
                  tabs={[
                    { id: 'rendered', label: t('Page') },
                    { id: 'raw', label: t('Text') },
                  ]}
                  active={view}
                  onChange={setView}
                />
                {skill.mutable && (
                  // After editing, give this button the focus. The button that the user pressed has
                  // disappeared, and the dialog only closes on Escape if it contains the focus.
                  <Button
                    key="edit"
                    variant="secondary"
                    autoFocus={wasEdited}
                    onPress={() => {
                      setDraft(asTyped(file.content))
                      setWasEdited(true)
                    }}
                  >
                    {t('Edit')}
                  </Button>
                )}
              </>
            )}
          </div>
        )
      }
    >
      <div className="h-[min(55dvh,30rem)]">
        {file === undefined && <CenteredLoader />}
        {file === 'unreadable' && <FormError text={t("This file can't be read.")} />}
        {isLoaded && isEditing && (
          <TextArea
            autoFocus
            fullWidth
            aria-label={skillFilePath}
            className="h-full resize-none font-mono text-xs"
            spellCheck="false"
            value={draft}
            onChange={(event) => setDraft(event.target.value)}
          />
        )}
        {isLoaded && !isEditing && view === 'rendered' && (
          <MarkdownPreview compact content={withoutHead(file.content)} />
        )}
        {isLoaded && !isEditing && view === 'raw' && (
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- keyboard users can scroll it
          <pre tabIndex={0} className="h-full overflow-auto p-3 font-mono text-xs whitespace-pre-wrap">
            {file.content}
          </pre>
        )}
      </div>
    </Modal>
  )
}

/** Text fields support only one kind of line ending. The file keeps its own. */
const asTyped = (text: string) => text.replaceAll('\r\n', '\n')

/**
 * Removes the front matter. The list already shows the name and description, and Markdown would render them
 * as a heading.
 */
const withoutHead = (text: string) => text.replace(/^\uFEFF?---\r?\n[\s\S]*?\r?\n---\r?\n/, '')
