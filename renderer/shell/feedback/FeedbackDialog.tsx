/*
 * Lets the user write a report, sends it with its files and then offers to open the result. The
 * draft is kept in a store, where `FeedbackForm` edits it and from where it goes to
 * `deliverFeedback`. The delivery which that reports is stored with the draft, locks the fields
 * and is passed along when the user sends again. Once there is an address for the report, the
 * draft is reset and `FeedbackDialog` replaces the form with a thank-you message.
 */
import { CircleAlert } from 'lucide-react'
import { type ClipboardEvent, useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { pastedFiles } from '../../frame/util/pastedFiles.ts'
import { type Loaded, useLoaded } from '../../frame/util/useLoaded.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { currentPlatform } from '../../runtime/values/platform.ts'
import { serviceUrls } from '../serviceUrls.ts'
import { getAppVersion } from '../news/useWhatsNewStore.ts'
import {
  deliverFeedback,
  FeedbackDeliveryError,
  type FeedbackProgress,
  isFeedbackEnabled,
} from './deliverFeedback.ts'
import { areAttachable, FeedbackAttachments } from './FeedbackAttachments.tsx'
import { useFeedbackDraftStore } from './useFeedbackDraftStore.ts'

const LEAST_TITLE = 5
const LEAST_DETAILS = 20

export function FeedbackDialog({
  isOpen,
  onOpenChange,
}: {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
}) {
  const [issueUrl, setIssueUrl] = useState<string>()
  function close() {
    const { delivery, reset } = useFeedbackDraftStore.getState()
    // A draft with a delivery is kept, so that the user can open the dialog again and find out
    // what became of the report. Any other draft is discarded on closing.
    if (!delivery) reset()
    // Otherwise the dialog would open with the thanks for the previous report.
    setIssueUrl(undefined)
    onOpenChange(false)
  }
  if (!isOpen) return null
  if (!issueUrl) return <FeedbackForm onSent={setIssueUrl} onClose={close} />
  const footer = (
    <>
      <Button variant="secondary" onPress={close}>
        {t('Close')}
      </Button>
      <Button onPress={() => openExternalWithToast(issueUrl)}>{t('Show report')}</Button>
    </>
  )
  return (
    <Modal isOpen onOpenChange={close} title={t('Thank you')} footer={footer}>
      {t('Your report has arrived.')}
    </Modal>
  )
}

function FeedbackForm({ onSent, onClose }: { onSent: (issueUrl: string) => void; onClose: () => void }) {
  const { kind, title, details, files, delivery, patch, reset } = useFeedbackDraftStore()
  const availability = useLoaded('availability', isFeedbackEnabled)
  // Lasts for one attempt, while `delivery` stays in the store between attempts. The fields are
  // locked by either of them.
  const [isSending, setSending] = useState(false)
  const [message, setMessage] = useState<string>()
  // Once a report is being sent, its files must not change, because the service has allowed the upload of
  // each one.
  const isLocked = isSending || delivery !== null
  // The availability is undefined until the service has answered, so Send stays disabled until
  // then. Spaces at the ends don't count: " Bug " has three characters and is too short for a
  // title.
  const canSend =
    availability.value === true &&
    title.trim().length >= LEAST_TITLE &&
    details.trim().length >= LEAST_DETAILS
  // The message of the last action takes precedence over the state of the service.
  const status = message ?? whyUnavailable(availability)
  const { issues } = serviceUrls()

  function addFiles(added: ArrayLike<File>) {
    // The lock is checked here as well as on the buttons, because files can also be dropped or
    // pasted.
    if (isLocked || added.length === 0) return
    // Copies the files into an array at once, because the file input is reset right after this
    // call.
    const all = [...files, ...Array.from(added)]
    // Files are added all together or not at all. With four present and two added, the list would
    // have six, so neither is taken.
    if (!areAttachable(all)) return setMessage(t('You can add up to five images or videos of 10 MB each.'))
    patch({ files: all })
    setMessage(undefined)
  }
  function handlePaste(event: ClipboardEvent) {
    const pasted = pastedFiles(event.clipboardData)
    // Only a paste with files is intercepted. Pasted text must still reach the field.
    if (pasted.length > 0) event.preventDefault()
    addFiles(pasted)
  }
  async function send() {
    setSending(true)
    try {
      const url = await deliverFeedback(
        { kind, title, details, files, diagnostics: `Quorvane ${getAppVersion()}; ${currentPlatform()}` },
        {
          delivery,
          // Stored as soon as it is known, not at the end. If a later step fails, the next attempt
          // can pass it on.
          onDelivery: (kept) => patch({ delivery: kept }),
          onProgress: (progress) => setMessage(progressText(progress)),
        },
      )
      // Without an address, the draft and its delivery stay as they are, so the user can press
      // Send again. `finally` still ends the sending state.
      if (!url) return setMessage(t('The report is being delivered. Send it again to see the result.'))
      // `close` doesn't reset a draft that has a delivery, so a sent one has to be cleared here.
      reset()
      onSent(url)
    } catch (error) {
      // Dropping an expired delivery unlocks the fields, and the next attempt starts a new one.
      // After other errors the delivery is kept, because the report may have arrived and a new
      // delivery could file it twice.
      if (error instanceof FeedbackDeliveryError && error.code === 'expired') patch({ delivery: null })
      setMessage(failureText(error))
    } finally {
      setSending(false)
    }
  }

  const footer = (
    <>
      {issues && (
        <Button variant="ghost" className="mr-auto" onPress={() => openExternalWithToast(issues)}>
          {t('Open issue tracker')}
        </Button>
      )}
      <Button variant="ghost" isDisabled={isSending} onPress={onClose}>
        {t('Cancel')}
      </Button>
      <Button isDisabled={!canSend} isPending={isSending} onPress={send}>
        {t('Send')}
      </Button>
    </>
  )
  return (
    <Modal
      isOpen
      isLocked={isSending}
      isEdited={Boolean(title || details) || files.length > 0}
      onOpenChange={onClose}
      size="lg"
      title={t('Feedback')}
      footer={footer}
    >
      <div role="presentation" className="flex flex-col gap-3 text-sm" onPaste={handlePaste}>
        <p className="text-muted">{t('Tell us what is wrong or missing.')}</p>
        <SegmentedTabs
          equalWidth
          shape="rounded"
          ariaLabel={t(msg('Type', 'kind of a report'))}
          active={kind}
          onChange={(chosen) => patch({ kind: chosen })}
          tabs={[
            { id: 'bug', label: t('Problem'), disabled: isLocked },
            { id: 'idea', label: t('Idea'), disabled: isLocked },
          ]}
        />
        <div className="relative">
          <TextField
            label={t('Title')}
            maxLength={160}
            isDisabled={isLocked}
            value={title}
            onChange={(typed) => patch({ title: typed })}
          />
          <LengthHint typed={title} least={LEAST_TITLE} />
        </div>
        <div className="relative">
          <label className="flex flex-col gap-1 text-xs text-muted">
            {t(kind === 'bug' ? 'What happened, and what did you expect?' : 'What would help you?')}
            <TextArea
              rows={4}
              maxLength={5000}
              className="text-sm text-foreground"
              disabled={isLocked}
              value={details}
              onChange={({ target }) => patch({ details: target.value })}
            />
          </label>
          <LengthHint typed={details} least={LEAST_DETAILS} />
        </div>
        <FeedbackAttachments
          files={files}
          isLocked={isLocked}
          onAdd={addFiles}
          onRemove={(file) => patch({ files: files.filter((other) => other !== file) })}
        />
        <p className="text-xs text-muted">{t('Your report and its files are public. Leave out secrets.')}</p>
        <p
          role="status"
          className={`flex items-center gap-1.5 text-xs empty:hidden ${availability.value ? 'text-muted' : 'text-warning'}`}
        >
          {status && !isSending && <CircleAlert aria-hidden className="size-3.5 shrink-0" />}
          {status}
        </p>
      </div>
    </Modal>
  )
}

/**
 * Says how much text is needed. Shown in the field's last line, which is still empty then, so that nothing
 * has to move.
 */
function LengthHint({ typed, least }: { typed: string; least: number }) {
  // For a title, the hint shows from one to four characters and disappears at five. An untouched
  // field, or one with only spaces, shows no hint.
  const { length } = typed.trim()
  if (length === 0 || length >= least) return null
  return (
    <p className="pointer-events-none absolute end-3 bottom-0 flex h-control items-center text-xs text-muted">
      {t('{count, plural, one {At least # character} other {At least # characters}}', { count: least })}
    </p>
  )
}

function whyUnavailable({ error, value }: Loaded<boolean>): string | undefined {
  // While the answer is still loading, both are undefined and nothing is shown.
  if (error !== undefined) return t("The feedback service can't be reached.")
  return value === false ? t("Feedback can't be sent right now.") : undefined
}

function progressText(progress: FeedbackProgress): string {
  // Progress is an object while a file is being uploaded and a plain string for the steps around
  // the uploads.
  if (typeof progress === 'object') return t('Sending file {n}…', { n: progress.upload })
  return t(progress === 'prepare' ? 'Preparing…' : 'Finishing…')
}

function failureText(error: unknown): string {
  // Other errors, such as a failed network call, show their own message if they have one.
  if (!(error instanceof FeedbackDeliveryError))
    return error instanceof Error ? error.message : t("The report couldn't be sent.")
  // Only "expired" is reported as a failure. With any other code the outcome is open, so the text
  // asks the user to send again as a check. This matches `send`, which keeps the delivery in that
  // case.
  return t(
    error.code === 'expired'
      ? "The report couldn't be delivered. Send it again."
      : "It's unknown whether the report arrived. Send it again to check.",
  )
}
