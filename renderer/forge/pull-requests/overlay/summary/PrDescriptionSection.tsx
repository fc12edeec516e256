import { Pencil } from 'lucide-react'
import { type SyntheticEvent, useEffect, useState } from 'react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { TextArea } from '../../../../frame/controls/TextArea.tsx'
import { t } from '../../../../frame/text/t.ts'
import { isSubmitChord } from '../../../../frame/util/isComposing.ts'
import { holdLayout, useCompactLayout } from '../../../../runtime/values/viewport.ts'
import { ForgeMarkdown } from '../../parts/ForgeMarkdown.tsx'
import { PrEditSheet } from '../../parts/PrEditSheet.tsx'
import { useKeptEdit } from '../../scope/useKeptDraft.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { PrReactionChips, PrReactionPicker } from './PrReactions.tsx'
import { usePrReactions } from './usePrReactions.ts'

/** The pull request's description, which can be edited in place. */
export function PrDescriptionSection() {
  const isCompact = useCompactLayout()
  const { cacheKey, draftKey, scoped, readOnly, actions } = usePrScope()
  const details = usePrDetails(cacheKey)
  const reactions = usePrReactions(undefined, details?.reactions)
  const [edited, setEdited] = useKeptEdit(`${draftKey}:description`)
  /**
   * Set when the user starts editing, and reset when a phone's sheet is closed. The typed text is kept for
   * the next time.
   */
  const [isOpen, setOpen] = useState(false)
  const [isSaving, setSaving] = useState(false)

  const isWriting = isOpen && edited !== undefined
  // Don't switch between the layouts for phones and wide windows while the user writes. The phone's sheet
  // would be closed at first, and the typed text would seem lost.
  useEffect(() => (isWriting ? holdLayout() : undefined), [isWriting])

  const body = details?.body
  const mayEdit = scoped?.capabilities.edit === true && !readOnly
  const saveDisabled = isSaving || readOnly || body === undefined
  const stop = () => setEdited(undefined)
  const change = (text: string) => edited && setEdited({ ...edited, text })
  function edit(): void {
    setOpen(true)
    if (!edited) setEdited({ text: body ?? '', before: body ?? '' })
  }

  async function save(): Promise<void> {
    if (!edited || saveDisabled) return
    setSaving(true)
    const isSaved = await actions
      .handleEditPr({ body: edited.text, expectedBody: edited.before })
      .finally(() => setSaving(false))
    if (isSaved) stop()
  }
  function submit(event: SyntheticEvent): void {
    event.preventDefault()
    void save()
  }

  const title = t('Description')
  const isInline = edited !== undefined && !isCompact
  return (
    <section className="flex flex-col gap-3">
      <header className="flex min-h-7 items-center gap-1">
        <h2 className="flex-1 text-sm font-semibold">{title}</h2>
        {!isInline && <PrReactionPicker {...reactions} />}
        {mayEdit && !isInline && (
          <IconButton size="sm" label={t('Edit description')} onPress={edit}>
            <Pencil />
          </IconButton>
        )}
      </header>
      {isInline ? (
        // This attribute keeps Escape from closing the whole pull request while the user is editing.
        <form data-overlay-escape-owner className="flex flex-col gap-2" onSubmit={submit}>
          <TextArea
            // If the form is shown again with a text that the user has already edited, don't take the focus.
            autoFocus={edited.text === edited.before}
            autoSize
            fullWidth
            maxRows={20}
            data-writes-on
            aria-label={title}
            disabled={isSaving || readOnly}
            value={edited.text}
            onChange={({ target }) => change(target.value)}
            onKeyDown={(event) => isSubmitChord(event) && submit(event)}
          />
          <div className="flex flex-wrap justify-end gap-2">
            <Button size="sm" variant="ghost" isDisabled={isSaving} onPress={stop}>
              {t('Cancel')}
            </Button>
            <Button size="sm" type="submit" isPending={isSaving} isDisabled={saveDisabled}>
              {t('Save')}
            </Button>
          </div>
        </form>
      ) : body?.trim() ? (
        <ForgeMarkdown text={body.trim()} />
      ) : (
        <p className="text-sm text-muted">{t('There is no description.')}</p>
      )}
      {!isInline && <PrReactionChips {...reactions} />}
      {isCompact && (
        <PrEditSheet
          isOpen={isWriting}
          sheetLabel={t('Edit description')}
          fieldLabel={title}
          value={edited?.text ?? ''}
          onChange={change}
          onClose={() => (edited?.text === edited?.before ? stop() : setOpen(false))}
          onCancel={stop}
          onSave={() => void save()}
          isSaving={isSaving}
          saveDisabled={saveDisabled}
          maxRows={14}
        />
      )}
    </section>
  )
}
