import { Checkbox } from '@heroui/react/checkbox'
import { DontAskAgainCheckbox } from '../../frame/controls/DontAskAgainCheckbox.tsx'
import { LoaderCircle, Undo2 } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { t } from '../../frame/text/t.ts'

/**
 * Whether other threads are at work in the same folder, and how many. A revert may also undo what they have
 * changed there at the same time.
 */
export type CheckpointGuard = { hasSharedTree: boolean; sharedThreadCount: number }

export type CheckpointRevertDialogProps = {
  isOpen: boolean
  dontAskAgain: boolean
  isInFlight: boolean
  checkpointGuard?: CheckpointGuard
  canRestoreFiles: boolean
  isLooking: boolean
  /** The files to revert, in addition to the conversation. Undefined until the host has listed them. */
  files?: readonly string[]
  /** The files in which a revert would also undo changes by the user or others. */
  withOthersWork?: readonly string[]
  /** The files whose changes by the agent were already pushed to a remote repository. */
  pushed?: readonly string[]
  /** The files that the user doesn't want to revert. Undefined if the host always reverts all of them. */
  kept?: ReadonlySet<string>
  onKeptChange?: (kept: ReadonlySet<string>) => void
  errorMessage?: string
  onDontAskAgainChange: (dontAskAgain: boolean) => void
  onClose: () => void
  onConfirm: () => void
}

const NOTE = 'rounded-md px-3 py-2'

export function CheckpointRevertDialog(props: CheckpointRevertDialogProps) {
  const { isOpen, isInFlight, checkpointGuard, canRestoreFiles, errorMessage, onClose } = props
  const isShared = canRestoreFiles && checkpointGuard?.hasSharedTree === true
  const hasFiles = canRestoreFiles && props.files?.length !== 0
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
          {canRestoreFiles
            ? t(
                "Everything after it will be removed from the conversation, and the agent's changes to your files will be undone.",
              )
            : t('Everything after it will be removed from the conversation.')}
        </p>
        {canRestoreFiles &&
          (props.files ? (
            <FilesGoingBack {...props} files={props.files} />
          ) : (
            props.isLooking && <p className="text-muted">{t('Looking for the files to revert…')}</p>
          ))}
        {!canRestoreFiles && (
          <p className={`${NOTE} bg-default text-foreground`}>
            {t("Files can't be restored for this message; only the conversation will be reverted.")}
          </p>
        )}
        {isShared && (
          <p className={`${NOTE} bg-warning-soft text-warning-soft-foreground`}>
            {t(
              "{count, plural, one {Another thread is working in the same folder. Changes that it makes at the same time may count as this thread's.} other {# other threads are working in the same folder. Changes that they make at the same time may count as this thread's.}}",
              { count: checkpointGuard.sharedThreadCount },
            )}
          </p>
        )}
        {errorMessage && (
          <p role="alert" className={`${NOTE} bg-danger-soft text-danger-soft-foreground`}>
            {errorMessage}
          </p>
        )}
        {/*
         * The checkbox to skip this question is only shown if no files would be reverted. If there are files,
         * the dialog must always ask which ones to revert.
         */}
        {!hasFiles && (
          <DontAskAgainCheckbox checked={props.dontAskAgain} onChange={props.onDontAskAgainChange} />
        )}
      </div>
    </Modal>
  )
}

const MAX_SHOWN = 200
const NOTHING: ReadonlySet<string> = new Set()

function FilesGoingBack(
  props: Pick<CheckpointRevertDialogProps, 'withOthersWork' | 'pushed' | 'kept' | 'onKeptChange'> & {
    files: readonly string[]
  },
) {
  const { files, withOthersWork = [], pushed = [], kept = NOTHING, onKeptChange } = props
  if (files.length === 0) return <p className="text-muted">{t('No files need to be reverted.')}</p>
  function choose(path: string, isGoing: boolean): void {
    const next = new Set(kept)
    if (isGoing) next.delete(path)
    else next.add(path)
    onKeptChange?.(next)
  }
  return (
    <div className="flex flex-col gap-1">
      <p className="text-muted">
        {t('{count} of {all} files will be reverted:', {
          count: files.length - kept.size,
          all: files.length,
        })}
      </p>
      <ul tabIndex={0} className={`${NOTE} flex max-h-60 flex-col gap-1 overflow-auto bg-default`}>
        {files.slice(0, MAX_SHOWN).map((path) => (
          <li key={path}>
            <Checkbox
              className="min-h-row"
              isDisabled={!onKeptChange}
              isSelected={!kept.has(path)}
              onChange={(isGoing) => choose(path, isGoing)}
            >
              <Checkbox.Content className="items-start">
                <Checkbox.Control className="mt-0.5">
                  <Checkbox.Indicator />
                </Checkbox.Control>
                <span className="min-w-0 text-xs">
                  <span className="font-mono wrap-anywhere">{path}</span>
                  {pushed.includes(path) && (
                    <span className="block text-muted">
                      {t('Already pushed: the remote keeps this change.')}
                    </span>
                  )}
                  {withOthersWork.includes(path) && (
                    <span className="block text-warning-soft-foreground">
                      {t('You or others may have changed it. Those changes would also be reverted.')}
                    </span>
                  )}
                </span>
              </Checkbox.Content>
            </Checkbox>
          </li>
        ))}
        {files.length > MAX_SHOWN && <li>{t('{count} more', { count: files.length - MAX_SHOWN })}</li>}
      </ul>
    </div>
  )
}
