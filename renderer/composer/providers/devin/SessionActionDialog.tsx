/*
 * Shows the dialog for one session action: either the list of rules, or a form that has the host
 * rewrite a command. A rewritten command replaces the form until the user inserts or discards it.
 * Inserting puts it in the thread's composer inbox and doesn't send or run anything.
 */
import { Input } from '@heroui/react/input'
import { Label } from '@heroui/react/label'
import { TextField } from '@heroui/react/textfield'
import { useEffect, useRef, useState } from 'react'
import { useComposerInputInboxStore } from '../../inbox/useComposerInputInboxStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { useConfirmBeforeLeaving } from '../../../frame/controls/leavePage.ts'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { type Message, t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { SessionRuleList } from './SessionRuleList.tsx'

/**
 * `id` selects the content of the dialog, while `actionId` is what the host receives.
 */
export type SessionActionPanel = { id: 'revise' | 'rules'; actionId: string; label: Message }

type Props = {
  threadId: string
  panel: SessionActionPanel
  isOpen: boolean
  isDisabled: boolean
  onClose: () => void
}

/**
 * Stays mounted as long as its session is shown, even while the dialog is closed. After that, errors aren't
 * shown any more, because the user is looking at another session.
 */
export function SessionActionDialog({ threadId, panel, isOpen, isDisabled, onClose }: Props) {
  // Undefined means that the form is shown. Closing the dialog with Escape leaves this value
  // alone, so the result is still there after reopening.
  const [revised, setRevised] = useState<string>()
  const [isPending, setPending] = useState(false)
  // Tells a late answer whether the session is still shown. The effect sets it to true each time
  // it runs, because React's Strict Mode runs the cleanup and then the effect again on the same
  // ref.
  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])

  // Sends the command to the host and stores the answer. Closing the dialog meanwhile doesn't
  // cancel the request, so its result appears when the dialog is opened again.
  async function revise(command: string, note: string): Promise<void> {
    setPending(true)
    try {
      // An empty note is left out of the payload: "ls" without a note sends just `{ command: 'ls'
      // }`.
      const payload = { command, ...(note && { note }) }
      const answer = await callHost('invokeThreadSessionAction', {
        threadId,
        actionId: panel.actionId,
        payload,
      })
      // The answer isn't typed strictly enough to rely on, so a missing, empty or non-string
      // command counts as a failure.
      if (typeof answer.command === 'string' && answer.command) setRevised(answer.command)
      else if (isMounted.current) toast.danger(t("The command couldn't be revised."))
    } catch (error) {
      if (isMounted.current) showFailure(error)
    }
    // Reached after success and failure alike, because the catch block handles the error.
    // Otherwise the form would stay locked.
    setPending(false)
  }

  function discard(): void {
    setRevised(undefined)
    onClose()
  }

  // Queues the text for this thread, then clears the result, so that reopening the dialog starts
  // with an empty form.
  function insert(content: string): void {
    useComposerInputInboxStore.getState().enqueue(threadId, [{ kind: 'text', content }])
    toast.success(t('Added to the message'))
    discard()
  }

  return (
    <Modal isOpen={isOpen} onOpenChange={onClose} title={t(panel.label)}>
      {panel.id === 'rules' ? (
        <SessionRuleList threadId={threadId} actionId={panel.actionId} />
      ) : revised === undefined ? (
        <ReviseCommandForm
          isDisabled={isDisabled}
          isPending={isPending}
          onSubmit={(command, note) => void revise(command, note)}
        />
      ) : (
        <div className="flex flex-col gap-3">
          <p className="text-muted">
            {t('The revised command. Insert it to send it with your next message.')}
          </p>
          <pre className="max-h-48 overflow-y-auto rounded-md bg-default p-2 text-xs wrap-anywhere whitespace-pre-wrap text-foreground">
            {revised}
          </pre>
          <div className="flex flex-wrap justify-end gap-2">
            <Button variant="secondary" onPress={discard}>
              {t('Discard')}
            </Button>
            {/* The focused field was unmounted, so move the focus here. */}
            <Button autoFocus isDisabled={isDisabled} onPress={() => insert(revised)}>
              {t('Insert')}
            </Button>
          </div>
        </div>
      )}
    </Modal>
  )
}

type FormProps = {
  isDisabled: boolean
  isPending: boolean
  onSubmit: (command: string, note: string) => void
}

/**
 * Holds the two inputs until they are submitted. They are lost when a result replaces the form,
 * but a failed request leaves the form mounted, so the user can try again.
 */
function ReviseCommandForm({ isDisabled, isPending, onSubmit }: FormProps) {
  const [command, setCommand] = useState('')
  const [note, setNote] = useState('')
  // Any text in either field counts as unsaved, even only spaces.
  useConfirmBeforeLeaving(Boolean(command || note))
  const isLocked = isDisabled || isPending
  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would reload the page.
        event.preventDefault()
        // Pressing Enter can submit the form without the button, so the lock and the empty command
        // are checked here too.
        if (!isLocked && command.trim()) onSubmit(command.trim(), note.trim())
      }}
    >
      <TextField value={command} onChange={setCommand} isDisabled={isLocked}>
        <Label>{t('Command')}</Label>
        <Input placeholder={t('Command')} className="font-mono" />
      </TextField>
      <TextField value={note} onChange={setNote} isDisabled={isLocked}>
        <Label>{t('Note')}</Label>
        <Input placeholder={t('What should change?')} />
      </TextField>
      <p className="text-xs text-muted">
        {t("The agent rewrites the command according to your note, but doesn't run it.")}
      </p>
      <Button
        type="submit"
        className="self-end"
        isDisabled={isDisabled || !command.trim()}
        isPending={isPending}
      >
        {t('Revise')}
      </Button>
    </form>
  )
}
