/*
 * Draws one toast of the component library's queue. The content passes through
 * `foldLongDangerToast` first, so the title and description shown may differ from the ones that
 * were queued. A toast is then pressed either as a whole row or through its own button, depending
 * on whether it has `actionProps`, and both sit in a swipeable shell with the close button.
 */
import { Toast, toastQueue } from '@heroui/react/toast'
import type { ComponentProps, KeyboardEvent } from 'react'
import { handleActivationKey } from '../controls/handleActivationKey.ts'
import { PixelLoader } from '../controls/PixelLoader.tsx'
import { t } from '../text/t.ts'
import { foldLongDangerToast } from './foldLongDangerToast.ts'
import { SwipeableToast } from './SwipeableToast.tsx'
import type { ToastContent } from './toast.ts'
import { ToastActionButton } from './ToastActionButton.tsx'

type QueuedToast = ComponentProps<typeof Toast>['toast']

export function ToastView({ toast }: { toast: QueuedToast }) {
  // The cast is safe, because `ToastRegion` only adds our own content to the component library's queue.
  const content = toast.content as unknown as ToastContent
  const { variant, isLoading, onPress, actionProps } = content
  const { title, description } = foldLongDangerToast(variant, content.title, content.description)
  const close = () => toastQueue.close(toast.key)

  // Runs the action before closing, since `offerUndo` decides in its `onClose` whether an undo has
  // happened. An error from the action is still thrown on after the close.
  const runAction = () => {
    try {
      actionProps?.onPress?.()
    } finally {
      close()
    }
  }
  // The handlers go on the row, not on the shell, so a press on the close button doesn't count as
  // one on the toast.
  const press =
    onPress && !actionProps
      ? {
          role: 'button',
          tabIndex: 0,
          onClick: onPress,
          onKeyDown: (event: KeyboardEvent) => handleActivationKey(event, onPress),
        }
      : {}

  return (
    <SwipeableToast
      toast={toast}
      variant={variant}
      className="xv-toast"
      data-has-copy={actionProps?.isCopy ? '' : undefined}
    >
      <div className="xv-toast__row" {...press}>
        <Toast.Indicator variant={variant}>{isLoading ? <PixelLoader /> : undefined}</Toast.Indicator>
        <Toast.Content>
          <Toast.Title className="xv-toast__title">{title}</Toast.Title>
          {description && (
            <Toast.Description className="xv-toast__description">{description}</Toast.Description>
          )}
        </Toast.Content>
      </div>
      {actionProps && <ToastActionButton {...actionProps} onPress={runAction} />}
      <Toast.CloseButton aria-label={t('Close')} className="xv-toast__close" />
    </SwipeableToast>
  )
}
