/*
 * Provides the preview, save and close controls in two layouts: a small row beside the tabs, and
 * large buttons placed into the slots of a phone's page. Both layouts use the same two buttons,
 * which take no file as a prop. They read the active buffer from the store and hide themselves if
 * they don't apply to it, so neither layout has to check the kind of file.
 */
import { Code, Eye, Save, X } from 'lucide-react'
import { TOGGLE_MARKDOWN_PREVIEW_COMMAND } from '../../contracts/settings/keybindings.ts'
import { IconButton, type IconButtonProps } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { useKeybindingLabel } from '../../shell/keys/useKeybindingLabel.ts'
import { MobilePageBottomActions, MobilePageHeaderActions } from '../../shell/phone/pageSlots.tsx'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { selectActiveBuffer, selectHasRenderedView, selectShowsPreview } from './editorSelectors.ts'
import { saveOpenFile } from './saveOpenFile.ts'

/**
 * Without onClose, the toolbar has no close button. The explicit undefined lets a parent pass on
 * its own optional handler.
 */
export type FileEditorToolbarProps = { onClose?: (() => void) | undefined }

export function FileEditorToolbar({ onClose }: FileEditorToolbarProps) {
  return (
    <div className="quorvane-content-over-drag-region flex shrink-0 items-center gap-0.5">
      <PreviewToggle size="sm" />
      <SaveButton size="sm" />
      {onClose && (
        <IconButton size="sm" label={t('Close editor')} onPress={onClose}>
          <X />
        </IconButton>
      )}
    </div>
  )
}

/** Renders the editor's controls into the header and bottom bar of the phone's page. */
export function FileEditorMobileControls() {
  return (
    <>
      <MobilePageHeaderActions>
        <SaveButton size="lg" />
      </MobilePageHeaderActions>
      <MobilePageBottomActions side="left">
        <PreviewToggle size="lg" />
      </MobilePageBottomActions>
    </>
  )
}

function PreviewToggle({ size }: Pick<IconButtonProps, 'size'>) {
  const isOffered = useFileEditorStore(selectHasRenderedView)
  const isShown = useFileEditorStore(selectShowsPreview)
  const toggle = useFileEditorStore((state) => state.toggleMarkdownPreview)
  const keys = useKeybindingLabel(TOGGLE_MARKDOWN_PREVIEW_COMMAND)
  // This has to stay below the hooks, because React needs the same hooks to run in each render.
  if (!isOffered) return null
  // The label and the icon both tell what a press would do, so the code icon appears while the
  // preview is shown.
  const label = t(isShown ? 'Hide preview' : 'Show preview')
  return (
    <IconButton
      size={size}
      label={label}
      tooltip={keys ? `${label} (${keys})` : label}
      tooltipDelay={300}
      onPress={toggle}
    >
      {isShown ? <Code /> : <Eye />}
    </IconButton>
  )
}

function SaveButton({ size }: Pick<IconButtonProps, 'size'>) {
  // Files that are binary, too large or failed to load have no text to save, so they get no
  // button.
  const isText = useFileEditorStore((state) => selectActiveBuffer(state)?.status === 'ready')
  const isDirty = useFileEditorStore((state) => selectActiveBuffer(state)?.isDirty)
  // A saveId on the buffer means that a save is running. With no open file, the optional chaining
  // gives undefined, so this is false.
  const isSaving = useFileEditorStore((state) => selectActiveBuffer(state)?.saveId !== undefined)
  if (!isText) return null
  return (
    <IconButton
      size={size}
      label={t('Save')}
      isDisabled={!isDirty}
      isPending={isSaving}
      onPress={saveOpenFile}
    >
      <Save />
    </IconButton>
  )
}
