import type { KeyboardEvent } from 'react'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { useConfirmBeforeLeaving } from '../../../frame/controls/leavePage.ts'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../../frame/text/t.ts'
import { CommentComposerField } from './CommentComposerField.tsx'

type Props = {
  isOpen: boolean
  sheetLabel: string
  fieldLabel: string
  value: string
  onChange: (value: string) => void
  onCancel: () => void
  /**
   * Called when the user closes the sheet without saving or pressing "Cancel". Set it if the text is kept for
   * the next time. By default, closing the sheet cancels the edit.
   */
  onClose?: () => void
  /** Whether to ask before closing: the text has changed, and would be lost. */
  isEdited?: boolean
  onSave: () => void
  isSaving: boolean
  saveDisabled: boolean
  maxRows: number
  /** Enter saves instead of adding a line. */
  singleLine?: boolean
}

/** The sheet in which texts of a pull request are edited on a phone. */
export function PrEditSheet(props: Props) {
  const { sheetLabel, fieldLabel, value, onChange, onCancel, onSave, isSaving, saveDisabled, singleLine } =
    props
  function handleKeyDown(event: KeyboardEvent): void {
    if (!singleLine || event.key !== 'Enter' || event.shiftKey || isComposing(event)) return
    event.preventDefault()
    if (!saveDisabled) onSave()
  }
  return (
    <MobileSheet isOpen={props.isOpen} label={sheetLabel} onClose={props.onClose ?? onCancel}>
      <AskedBeforeLeaving isEdited={props.isEdited === true} />
      <div className="m-sheet-head truncate">{sheetLabel}</div>
      <div className="flex flex-col gap-3 px-4 pb-[max(1rem,env(safe-area-inset-bottom))]">
        <CommentComposerField
          large
          focusOnMount
          ariaLabel={fieldLabel}
          value={value}
          onChange={onChange}
          onKeyDown={handleKeyDown}
          disabled={isSaving}
          maxRows={props.maxRows}
        />
        <div className="grid grid-cols-2 gap-2">
          <Button fullWidth variant="ghost" isDisabled={isSaving} onPress={onCancel}>
            {t('Cancel')}
          </Button>
          <Button fullWidth isPending={isSaving} isDisabled={saveDisabled} onPress={onSave}>
            {t('Save')}
          </Button>
        </div>
      </div>
    </MobileSheet>
  )
}

/**
 * Asks before typed text is lost. This is a separate component, because the hook only works inside the sheet.
 */
function AskedBeforeLeaving({ isEdited }: { isEdited: boolean }) {
  useConfirmBeforeLeaving(isEdited)
  return null
}
