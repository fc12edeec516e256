import { ArrowUp, Play, Square } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, type ButtonProps } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'

export type ComposerButtonProps = {
  submitLabel: string
  /** If `onStop` is set, a disabled Send becomes Stop. */
  submitDisabled: boolean
  /** Why Send is disabled, if that isn't obvious. */
  submitDisabledReason?: string
  submitPending?: boolean
  submitContent?: ReactNode
  submitVariant?: ButtonProps['variant']
  /** Replaces the Send button with a custom control. */
  submitControl?: ReactNode
  promptDisabled?: boolean
  hideSubmitButton?: boolean
  resume?: { label: string; onPress: () => void }
  stopPending?: boolean
  /** Called by the Send button. Enter in the text field also calls it, even while Send is disabled. */
  onSubmit: () => void
  onStop?: () => void
}

/** The Stop, Resume or Send button. */
export function ComposerButton(props: ComposerButtonProps) {
  const { onStop, resume, stopPending } = props
  const common = {
    tooltipDelay: 0,
    tooltipPlacement: 'top',
    'data-composer-send': '',
    // Stop takes the place of Send, so ignore presses at first: they were probably meant for Send.
    className: 'takes-no-hasty-press',
  } as const
  if (props.hideSubmitButton) return null
  if (onStop && props.submitDisabled) {
    return (
      <IconButton
        {...common}
        key="stop"
        label={t('Stop')}
        variant="secondary"
        isDisabled={stopPending}
        onPress={onStop}
      >
        {stopPending ? <PixelLoader size="sm" /> : <Square className="size-3 fill-current" />}
      </IconButton>
    )
  }
  if (resume) {
    return (
      <IconButton {...common} key="resume" label={resume.label} variant="primary" onPress={resume.onPress}>
        <Play className="size-3.5 fill-current" />
      </IconButton>
    )
  }
  return props.submitControl ?? <SendButton {...props} />
}

function SendButton({
  submitLabel,
  submitContent,
  submitPending,
  submitDisabledReason,
  ...props
}: ComposerButtonProps) {
  const isDisabled = props.submitDisabled || props.promptDisabled === true
  const content = submitPending ? (
    <PixelLoader size="sm" />
  ) : (
    (submitContent ?? <ArrowUp className="stroke-2" />)
  )
  if (isDisabled && submitDisabledReason) {
    // A disabled button gets no pointer or keyboard events and couldn't show the reason, so only style it as
    // disabled.
    return (
      <Tooltip content={submitDisabledReason} delay={0}>
        <button
          type="button"
          aria-disabled
          aria-label={submitLabel}
          aria-description={submitDisabledReason}
          // Like Send, don't take the focus: a phone would close its keyboard.
          onMouseDown={(event) => event.preventDefault()}
          // Touch doesn't open tooltips, so show the reason in a toast.
          onPointerUp={({ pointerType }) => pointerType === 'touch' && toast.info(submitDisabledReason)}
          className={`button quorvane-composer-send pointer-events-auto outline-focus focus-visible:outline-2 ${submitContent ? '' : 'button--icon-only'}`}
        >
          {content}
        </button>
      </Tooltip>
    )
  }
  return (
    <Button
      aria-label={submitLabel}
      variant={props.submitVariant ?? 'primary'}
      isIconOnly={!submitContent}
      isDisabled={isDisabled || submitPending}
      // Keeps a phone's keyboard open, and the caret where it is.
      preventFocusOnPress
      className="quorvane-composer-send"
      onPress={() => props.onSubmit()}
    >
      {content}
    </Button>
  )
}
