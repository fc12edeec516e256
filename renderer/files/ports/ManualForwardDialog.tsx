/*
 * Asks for a port number, hands it to the caller's onForward and then closes. The frame is a
 * mobile sheet in the compact layout and a modal otherwise, with the same form inside either one.
 * The form parses the typed text again on each render, and the result decides both whether the
 * button is enabled and whether a submission goes through.
 */
import { Plug } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { parsePort } from './forwardAddresses.ts'

type Props = { onForward: (port: number) => void; onClose: () => void }

/** Forwards a port that the host hasn't detected itself. */
export function ManualForwardDialog({ onForward, onClose }: Props) {
  const isCompact = useCompactLayout()
  const title = t('Forward a port')
  const form = <PortForm onForward={onForward} onClose={onClose} />
  if (isCompact) {
    return (
      <MobileSheet label={title} onClose={onClose}>
        <div className="m-sheet-head">{title}</div>
        <div className="px-4 pb-4">{form}</div>
      </MobileSheet>
    )
  }
  // The modal is open for as long as it is mounted, so closing it means calling onClose and
  // letting the parent remove it.
  return (
    <Modal isOpen size="sm" title={title} onOpenChange={(isOpen) => !isOpen && onClose()}>
      {form}
    </Modal>
  )
}

function PortForm({ onForward, onClose }: Props) {
  const [typed, setTyped] = useState('')
  const port = parsePort(typed)
  function submit(): void {
    // Enter reaches this function even while the button is disabled, so it needs its own check.
    // Typing 70000 gives undefined and leaves the dialog open.
    if (port === undefined) return
    onForward(port)
    onClose()
  }
  return (
    <div className="flex flex-col gap-3">
      <p className="text-sm text-muted">{t('The web page on this port opens in a new tab.')}</p>
      <TextField
        autoFocus
        label={t('Port')}
        placeholder="3000"
        inputMode="numeric"
        value={typed}
        onChange={setTyped}
        onEnter={submit}
      />
      <Button variant="primary" fullWidth isDisabled={port === undefined} onPress={submit}>
        <Plug />
        {t(msg('Forward', 'a port'))}
      </Button>
    </div>
  )
}
