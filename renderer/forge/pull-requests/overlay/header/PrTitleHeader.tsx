/*
 * Shows the head of a pull request's page and lets the user edit the title in place. Whether
 * editing is on is kept in the overlay's navigation state, so a menu elsewhere can start it with
 * the same setter. A compact layout doesn't draw the title here, but still opens the editor. The
 * editor works on its own draft, passes it to the scope's `handleEditPr`, and closes once that
 * reports success; after a failure it stays open with the draft.
 */
import { Input } from '@heroui/react/input'
import { Pencil } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { useConfirmBeforeLeaving } from '../../../../frame/controls/leavePage.ts'
import { t } from '../../../../frame/text/t.ts'
import { isComposing } from '../../../../frame/util/isComposing.ts'
import { useCompactLayout } from '../../../../runtime/values/viewport.ts'
import { PrEditSheet } from '../../parts/PrEditSheet.tsx'
import { type PrOverlayScope, usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails, usePrSummary } from '../../scope/usePrSummary.ts'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { PrBranchLine } from './PrBranchLine.tsx'
import { PrReadOnlyNotice } from './PrReadOnlyNotice.tsx'
import { PrUpdateBranchPrompt } from './PrUpdateBranchPrompt.tsx'

/**
 * Only an explicit `false` forbids editing. While `source` is undefined, the comparison is
 * `undefined !== false`, so the title counts as editable unless the scope is read-only.
 */
export const mayEditTitle = ({ readOnly, source }: PrOverlayScope): boolean =>
  !readOnly && source?.capabilities.edit !== false

/** The title and the branches, with a notice if the branch is behind its base. */
export function PrTitleHeader() {
  const isCompact = useCompactLayout()
  const scope = usePrScope()
  const { titleEditing, setTitleEditing } = usePrOverlayNavigation()
  const details = usePrDetails(scope.cacheKey)
  const summary = usePrSummary(scope.prKey)
  // Prefers the details and uses the summary until they are loaded. The empty string at the end
  // means that no title is known yet.
  const title = details?.title ?? summary?.title ?? ''
  return (
    <header className={`flex flex-col gap-2 ${isCompact ? 'px-4 pt-2 pb-3' : 'px-6 pt-4 pb-3'}`}>
      {titleEditing ? (
        <TitleEditor title={title} />
      ) : (
        !isCompact && (
          <div className="group flex items-start gap-2">
            <h1 className="min-w-0 text-lg/snug font-semibold wrap-anywhere">
              {title || <span className="text-muted">#{scope.prNumber}</span>}{' '}
              <span className="font-mono font-normal text-muted">#{scope.prNumber}</span>
            </h1>
            {mayEditTitle(scope) && (
              // Limit this to the height of the title's first line. Otherwise, a higher button would move the
              // page below it.
              <span className="flex h-lh items-center text-lg/snug">
                <IconButton
                  size="sm"
                  label={t('Edit title')}
                  className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100"
                  onPress={() => setTitleEditing(true)}
                >
                  <Pencil />
                </IconButton>
              </span>
            )}
          </div>
        )
      )}
      {details && <PrBranchLine details={details} />}
      {isCompact && <PrReadOnlyNotice className="text-xs text-muted" />}
      <PrUpdateBranchPrompt />
    </header>
  )
}

function TitleEditor({ title }: { title: string }) {
  const isCompact = useCompactLayout()
  const scope = usePrScope()
  const { setTitleEditing } = usePrOverlayNavigation()
  const hasDetails = usePrDetails(scope.cacheKey) !== undefined
  // `useState` takes the title on mount only, so a reload that brings a new title replaces neither
  // this value nor the user's draft. The header unmounts the editor when editing ends, and the
  // next edit starts from the title of that moment.
  const [before] = useState(title)
  const [draft, setDraft] = useState(title)
  // The pending action belongs to the scope, so this follows the request itself rather than a flag
  // in the editor.
  const isSaving = scope.actions.pendingAction === 'edit'
  // A draft of nothing but spaces trims to an empty string and can't be saved.
  const saveDisabled = isSaving || scope.readOnly || !draft.trim()
  const stop = () => setTitleEditing(false)
  // Compare with the text from when editing began: the title may have changed elsewhere since. Don't ask
  // while saving, because nothing would be lost.
  const isEdited = draft !== before && !isSaving
  // Registers `stop` as the way to leave. It becomes inactive as soon as the draft equals the
  // initial text again.
  useConfirmBeforeLeaving(isEdited, stop)

  async function save(): Promise<void> {
    const wanted = draft.trim()
    // Checked here as well because the phone's sheet calls `save` directly, without passing
    // through `submit`. Returning early leaves the editor open.
    if (!wanted || !hasDetails || !mayEditTitle(scope)) return
    // Compares with the current title, after trimming. If the title is "Bake rye" and the draft is
    // "Bake rye " with a trailing space, the editor closes without a request. Otherwise it closes
    // only if the handler's answer is truthy.
    if (wanted === title || (await scope.actions.handleEditPr({ title: wanted }))) stop()
  }
  function submit(event: FormEvent): void {
    // Without this, the browser would submit the form itself and load a page.
    event.preventDefault()
    if (!saveDisabled) void save()
  }

  // Both layouts share the state above, so the draft survives when the window crosses the compact
  // breakpoint. This branch must stay below the hooks.
  if (isCompact) {
    return (
      <PrEditSheet
        isOpen
        singleLine
        sheetLabel={t('Edit title')}
        fieldLabel={t('Title')}
        value={draft}
        onChange={setDraft}
        onCancel={stop}
        isEdited={isEdited}
        onSave={() => void save()}
        isSaving={isSaving}
        saveDisabled={saveDisabled}
        maxRows={6}
      />
    )
  }
  return (
    <form className="flex items-center gap-2" onSubmit={submit}>
      <Input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked to edit it
        autoFocus
        fullWidth
        aria-label={t('Title')}
        className="text-lg font-semibold"
        value={draft}
        readOnly={isSaving}
        onChange={({ target }) => setDraft(target.value)}
        onKeyDown={(event) => {
          // While the user composes text with an input method, Escape belongs to that composition
          // and must not close the editor.
          if (event.key !== 'Escape' || isComposing(event)) return
          event.preventDefault()
          // Keeps this Escape from also reaching key handlers of the elements around the editor.
          // It ends the edit just as the Cancel button does, through `stop`.
          event.stopPropagation()
          stop()
        }}
      />
      <Button variant="ghost" isDisabled={isSaving} onPress={stop}>
        {t('Cancel')}
      </Button>
      <Button type="submit" isPending={isSaving} isDisabled={saveDisabled}>
        {t('Save')}
      </Button>
    </form>
  )
}
