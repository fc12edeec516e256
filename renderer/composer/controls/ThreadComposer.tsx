/*
 * Lays out a prompt field: the drop overlay, the content above the input, the input itself and the
 * control bar. ThreadComposer spreads its props over these parts, and the text and the sending
 * stay with the parent. If no inputContent is given, PlainPrompt shows a controlled text area that
 * reports each edit and turns Enter into onSubmit. The element of the shell is shared: the overlay
 * listens on it for drops, and the bar uses it to return the focus to the prompt.
 */
import { type KeyboardEvent, type ReactNode, useEffect } from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { t } from '../../frame/text/t.ts'
import { useKeptElement } from '../../frame/util/useKeptElement.ts'
import { useEnterSends } from '../../runtime/values/hardwareKeyboard.ts'
import { ComposerButton, type ComposerButtonProps } from './ComposerButton.tsx'
import { ControlBar, type ControlBarProps } from './ControlBar.tsx'
import { FileDropOverlay, type FileDropProps } from './FileDropOverlay.tsx'
import { returnFocusToPrompt } from './focusPrompt.ts'
import { scheduleTransitionCleanup } from './scheduleTransitionCleanup.ts'

export type ThreadComposerProps = ComposerButtonProps &
  FileDropProps &
  Omit<ControlBarProps, 'button' | 'onReturnFocus'> & {
    variant?: 'active' | 'draft'
    /** Shows only the controls, for example on a settings page. */
    toolbarOnly?: boolean
    fixedContent?: ReactNode
    attachmentBar?: ReactNode
    /** Replaces the plain text area. The next four props are for that text area only. */
    inputContent?: ReactNode
    prompt?: string
    placeholder?: string
    autoFocus?: boolean
    onPromptChange?: (prompt: string) => void
    /** Avoids flicker when controls are disabled for a moment. */
    preserveDisabledControlStyle?: boolean
  }

/**
 * Renders the frame of every prompt field. The parent component handles sending, stopping and dropped files.
 */
export function ThreadComposer(props: ThreadComposerProps) {
  const { variant = 'active', compact } = props
  const [shell, keepShell] = useKeptElement()
  // Does nothing on mount. The function itself is the effect's cleanup, so React calls it when the
  // composer unmounts.
  useEffect(() => scheduleTransitionCleanup, [])

  // `button` and `onReturnFocus` come after the spread, so that nothing in the props can replace
  // them.
  const bar = (
    <ControlBar
      {...props}
      button={<ComposerButton {...props} />}
      onReturnFocus={() => returnFocusToPrompt(shell)}
    />
  )
  if (props.toolbarOnly) return bar

  // A draft never keeps the look, even if the parent asks for it.
  const keepsLook = variant !== 'draft' && props.preserveDisabledControlStyle
  return (
    <div data-quorvane-composer="" data-keep-clear-of-toasts="" className="min-w-0">
      <div
        ref={keepShell}
        className={`quorvane-composer-shell ${variant === 'draft' ? 'quorvane-composer-shell--draft' : ''} ${keepsLook ? 'quorvane-composer-shell--preserve-disabled' : ''}`}
      >
        {shell && <FileDropOverlay shell={shell} {...props} />}
        {props.fixedContent}
        {props.attachmentBar}
        <div
          data-composer-input-anchor=""
          data-compact={compact || undefined}
          className="quorvane-composer-input"
        >
          {props.inputContent ?? <PlainPrompt {...props} />}
        </div>
        {bar}
      </div>
    </div>
  )
}

function PlainPrompt({
  prompt = '',
  placeholder,
  autoFocus,
  promptDisabled,
  onPromptChange,
  onSubmit,
}: ThreadComposerProps) {
  const enterSends = useEnterSends()
  // Shift+Enter, Enter while an input method is composing, and Enter when `enterSends` is off keep
  // their normal effect in the text area. The text isn't checked here, so `onSubmit` must expect
  // an empty prompt.
  function handleKeyDown(event: KeyboardEvent): void {
    // oxlint-disable-next-line typescript/no-deprecated -- some browsers have no other sign of a composition
    if (event.key !== 'Enter' || event.shiftKey || !enterSends || isComposing(event)) return
    // Without this, the Enter that sends would also add a line break.
    event.preventDefault()
    onSubmit()
  }
  return (
    <TextArea
      autoSize
      maxRows={10}
      rows={1}
      fullWidth
      variant="secondary"
      aria-label={placeholder ?? t('Message')}
      value={prompt}
      placeholder={placeholder}
      autoFocus={autoFocus}
      disabled={promptDisabled}
      onChange={(event) => onPromptChange?.(event.target.value)}
      onKeyDown={handleKeyDown}
    />
  )
}
