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
  /** What goes back besides the conversation. Absent until the host has looked. */
  files?: readonly string[]
  /** Of these, what the user or others did beside the agent. */
  withOthersWork?: readonly string[]
  errorMessage?: string
  onDontAskAgainChange: (dontAskAgain: boolean) => void
  onClose: () => void
  onConfirm: () => void
}

const NOTE = 'rounded-md px-3 py-2'

export function CheckpointRevertDialog(props: CheckpointRevertDialogProps) {
  const { isOpen, isInFlight, checkpointGuard, canRestoreFiles, errorMessage, onClose } = props
  const isShared = canRestoreFiles && checkpointGuard?.hasSharedTree === true
  const mixedFiles = canRestoreFiles && props.withOthersWork?.length ? props.withOthersWork : undefined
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
                'Everything after it is removed from the conversation, and what the agent did to your files is taken back.',
              )
            : t('Everything after it is removed from the conversation.')}
        </p>
        {canRestoreFiles && props.files && <FilesGoingBack files={props.files} />}
        {mixedFiles && (
          <div className={`${NOTE} flex flex-col gap-1 bg-warning-soft text-warning-soft-foreground`}>
            <p>
              {t(
                '{count, plural, one {You or others have worked on this file too. That work goes back with it:} other {You or others have worked on these # files too. That work goes back with them:}}',
                { count: mixedFiles.length },
              )}
            </p>
            <FileNames files={mixedFiles} className="max-h-24" />
          </div>
        )}
        {!canRestoreFiles && (
          <p className={`${NOTE} bg-default text-foreground`}>
            {t("Files can't be restored for this message; only the conversation is reverted.")}
          </p>
        )}
        {isShared && (
          <p className={`${NOTE} bg-warning-soft text-warning-soft-foreground`}>
            {checkpointGuard.sharedThreadCount === 1
              ? t(
                  'Another thread works in the same folder. What it did there at the same time is taken back too.',
                )
              : t(
                  '{count, plural, one {# other thread works in the same folder. What it did there at the same time is taken back too.} other {# other threads work in the same folder. What they did there at the same time is taken back too.}}',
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
        {!isShared && !mixedFiles && (
          <DontAskAgainCheckbox checked={props.dontAskAgain} onChange={props.onDontAskAgainChange} />
        )}
      </div>
    </Modal>
  )
}

const MAX_SHOWN = 200

function FilesGoingBack({ files }: { files: readonly string[] }) {
  if (files.length === 0) return <p className="text-muted">{t('No file needs to go back.')}</p>
  return (
    <div className="flex flex-col gap-1">
      <p className="text-muted">
        {t('{count, plural, one {This file goes back:} other {These # files go back:}}', {
          count: files.length,
        })}
      </p>
      <FileNames files={files} className={`${NOTE} bg-default max-h-40`} />
    </div>
  )
}

function FileNames({ files, className }: { files: readonly string[]; className: string }) {
  return (
    <ul tabIndex={0} className={`${className} overflow-auto font-mono text-xs`}>
      {files.slice(0, MAX_SHOWN).map((path) => (
        <li key={path} className="wrap-anywhere">
          {path}
        </li>
      ))}
      {files.length > MAX_SHOWN && (
        <li className="font-sans">{t('{count} more', { count: files.length - MAX_SHOWN })}</li>
      )}
    </ul>
  )
}
