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
  /** With `onStop`, this turns the button into Stop. */
  submitDisabled: boolean
  /** Why a Send that is disabled can't work, where the user could not tell. */
  submitDisabledReason?: string
  submitPending?: boolean
  submitContent?: ReactNode
  submitVariant?: ButtonProps['variant']
  /** The host's own, in the place of Send. */
  submitControl?: ReactNode
  promptDisabled?: boolean
  hideSubmitButton?: boolean
  resume?: { label: string; onPress: () => void }
  stopPending?: boolean
  /** Enter calls it even while Send is disabled. */
  onSubmit: () => void
  onStop?: () => void
}

/** Stop, Resume or Send. */
export function ComposerButton(props: ComposerButtonProps) {
  const { onStop, resume, stopPending } = props
  const common = {
    tooltipDelay: 0,
    tooltipPlacement: 'top',
    'data-composer-send': '',
    // Where Send was a moment ago, and some press that twice.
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
    // A button that is really disabled hears neither pointer nor keys, and could not tell its reason.
    return (
      <Tooltip content={submitDisabledReason} delay={0}>
        <button
          type="button"
          aria-disabled
          aria-label={submitLabel}
          aria-description={submitDisabledReason}
          // As for Send itself, the keyboard of a phone stays up.
          onMouseDown={(event) => event.preventDefault()}
          // A finger opens no tooltip.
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
      // The keyboard of a phone stays up, and the caret where it is.
      preventFocusOnPress
      className="quorvane-composer-send"
      onPress={() => props.onSubmit()}
    >
      {content}
    </Button>
  )
}
