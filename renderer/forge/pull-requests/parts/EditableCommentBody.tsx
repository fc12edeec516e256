import { Pencil } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { t } from '../../../frame/text/t.ts'
import { bringIntoScrollArea } from '../../../frame/util/bringIntoScrollArea.ts'
import { isSubmitChord } from '../../../frame/util/isComposing.ts'
import { type KeptEdit, useKeptEdit } from '../scope/useKeptDraft.ts'
import { ForgeMarkdown } from './ForgeMarkdown.tsx'

type Props = {
  body: string
  /** The key under which the typed text is stored, so that it isn't lost when this component is removed. */
  keptAs: string
  disabled: boolean
  /**
   * `before` is the text when editing began, because somebody else may have changed it since. Return false to
   * keep the form open.
   */
  onSave?: ((text: string, before: string) => Promise<boolean>) | undefined
}

/** A comment's text, which its author can edit in place. */
export function EditableCommentBody({ body, keptAs, disabled, onSave }: Props) {
  const [edited, setEdited] = useKeptEdit(keptAs)
  const [isSaving, setSaving] = useState(false)
  if (!edited || !onSave) {
    return (
      <div className="group/body flex min-w-0 items-start gap-1">
        <div className="min-w-0 flex-1">
          <ForgeMarkdown text={body} />
        </div>
        {onSave && (
          <IconButton
            size="sm"
            label={t('Edit comment')}
            isDisabled={disabled}
            className="opacity-0 group-focus-within/body:opacity-100 group-hover/body:opacity-100 pointer-coarse:opacity-100"
            onPress={() => setEdited({ before: body, text: body })}
          >
            <Pencil />
          </IconButton>
        )}
      </div>
    )
  }
  const canSave = !disabled && !isSaving && edited.text.trim() !== ''
  async function save({ text, before }: KeptEdit): Promise<void> {
    if (!canSave) return
    setSaving(true)
    const isSaved = await onSave!(text, before).finally(() => setSaving(false))
    if (isSaved) setEdited(undefined)
  }
  // If the form is shown again with a text that the user has already edited, don't move the focus or scroll
  // the page.
  const isNew = edited.text === edited.before
  return (
    // This attribute keeps Escape from closing the whole pull request while the user is editing.
    <div
      ref={isNew ? bringIntoScrollArea : undefined}
      data-overlay-escape-owner
      className="flex flex-col gap-2"
    >
      <TextArea
        autoFocus={isNew}
        autoSize
        fullWidth
        maxRows={12}
        data-writes-on
        aria-label={t('Comment')}
        value={edited.text}
        readOnly={isSaving}
        onChange={({ target }) => setEdited({ ...edited, text: target.value })}
        onKeyDown={(event) => isSubmitChord(event) && void save(edited)}
      />
      <div className="flex flex-wrap justify-end gap-2">
        <Button size="sm" variant="ghost" isDisabled={isSaving} onPress={() => setEdited(undefined)}>
          {t('Cancel')}
        </Button>
        <Button size="sm" isPending={isSaving} isDisabled={!canSave} onPress={() => void save(edited)}>
          {t('Save')}
        </Button>
      </div>
    </div>
  )
}
