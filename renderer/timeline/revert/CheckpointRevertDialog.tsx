import { DontAskAgainCheckbox } from '../../frame/controls/DontAskAgainCheckbox.tsx'
import { LoaderCircle, Undo2 } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { t } from '../../frame/text/t.ts'

/** Other threads that work in the same files. */
export type CheckpointGuard = { hasSharedTree: boolean; sharedThreadCount: number }

export type CheckpointRevertDialogProps = {
  isOpen: boolean
  dontAskAgain: boolean
  isInFlight: boolean
  checkpointGuard?: CheckpointGuard
  canRestoreFiles: boolean
  errorMessage?: string
  onDontAskAgainChange: (dontAskAgain: boolean) => void
  onClose: () => void
  onConfirm: () => void
}

const NOTE = 'rounded-md px-3 py-2'

export function CheckpointRevertDialog(props: CheckpointRevertDialogProps) {
  const { isOpen, isInFlight, checkpointGuard, canRestoreFiles, errorMessage, onClose } = props
  const takesOthersWork = canRestoreFiles && checkpointGuard?.hasSharedTree === true
  return (
    <Modal
      isOpen={isOpen}
      onOpenChange={onClose}
      isLocked={isInFlight}
      title={t('Revert to this message?')}
      className="sm:max-w-105"
      footer={
        <>
          <Button autoFocus variant="ghost" isDisabled={isInFlight} onPress={onClose}>
            {t('Cancel')}
          </Button>
          <Button variant="danger" isDisabled={isInFlight} onPress={props.onConfirm}>
            {isInFlight ? <LoaderCircle className="size-4 animate-spin" /> : <Undo2 className="size-4" />}
            {isInFlight ? t('Reverting…') : t('Revert')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p>
          {t(
            'Everything after it is removed from the conversation, and files go back to how they were then.',
          )}
        </p>
        {!canRestoreFiles && (
          <p className={`${NOTE} bg-default text-foreground`}>
            {t("Files can't be restored for this message; only the conversation is reverted.")}
          </p>
        )}
        {takesOthersWork && (
          <p className={`${NOTE} bg-warning-soft text-warning-soft-foreground`}>
            {checkpointGuard.sharedThreadCount === 1
              ? t('Another thread works in the same folder. Its changes since then are lost too.')
              : t(
                  '{count, plural, one {# other thread works in the same folder. Its changes since then are lost too.} other {# other threads work in the same folder. Their changes since then are lost too.}}',
                  { count: checkpointGuard.sharedThreadCount },
                )}
          </p>
        )}
        {errorMessage && (
          <p role="alert" className={`${NOTE} bg-danger-soft text-danger-soft-foreground`}>
            {errorMessage}
          </p>
        )}
        {/* This question is asked all the same. */}
        {!takesOthersWork && (
          <DontAskAgainCheckbox checked={props.dontAskAgain} onChange={props.onDontAskAgainChange} />
        )}
      </div>
    </Modal>
  )
}
