/*
 * Shows two buttons, a form for a pasted pairing link or an SSH form, depending on the mode that
 * the parent owns. The link form first checks the text locally, then hands it to the remote
 * servers store, starts connecting in the background and asks the parent to return to the buttons.
 * Problems found locally and failures of the request share one error line.
 */
import { Link, SquareTerminal } from 'lucide-react'
import { Suspense, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import { useAsyncOperation } from '../../../frame/util/useAsyncOperation.ts'
import { hasClientCapability } from '../../../runtime/clientRuntime.ts'
import { normalizePairingEndpoint, parsePairingLink } from '../../../remote/pairing/pairingLink.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { SshConnectionForm } from '../environments/deferred.ts'
import { PageTextField } from './PageTextField.tsx'

/**
 * Undefined means that no form is open and the buttons are shown.
 */
export type AddMode = 'direct' | 'ssh' | undefined
type Props = { mode: AddMode; onModeChange: (mode: AddMode) => void }

/** The buttons and form for pairing with another host, below the list. */
export function AddServerControls({ mode, onModeChange }: Props) {
  // Stored here and not in the form, so that the text survives when the user closes the form.
  const [link, setLink] = useState('')
  // Holds only what the local check finds. It takes precedence over the error of the last request.
  const [problem, setProblem] = useState<string>()
  const pairing = useAsyncOperation()
  // Also checked in connect, because Enter in the field calls connect even while the button is
  // disabled.
  const canConnect = !pairing.busy && link.trim() !== ''

  function connect(): void {
    if (!canConnect) return
    const parsed = parsePairingLink(link)
    if (!parsed) return setProblem(t("This isn't a pairing link. Copy it again from the host."))
    setProblem(undefined)
    // Reads the actions without subscribing, so changes in the store don't render this component
    // again.
    const { pairServer, connectAll } = useRemoteServersStore.getState()
    pairing.run(async () => {
      // Pass the whole link, because it may also contain the fingerprint of the host's certificate.
      await pairServer({ endpoint: normalizePairingEndpoint(parsed.host ?? parsed.url.href), token: link })
      // Not awaited, so the form closes as soon as pairing has succeeded. If pairServer rejects,
      // none of these steps run and the link stays in the field for another attempt.
      void connectAll()
      setLink('')
      onModeChange(undefined)
    })
  }

  if (mode === 'direct') {
    return (
      <div className="flex flex-col gap-2">
        <div className="flex items-center gap-2">
          <PageTextField
            inputRef={focusOnce}
            ariaLabel={t('Pairing link')}
            placeholder={t('Paste the link shown by the host')}
            inputMode="url"
            value={link}
            onChange={(text) => {
              setLink(text)
              // Otherwise the message about the old text would stay beside the new text until the
              // next attempt.
              setProblem(undefined)
            }}
            onEnter={connect}
          />
          <Button isDisabled={!canConnect} isPending={pairing.busy} onPress={connect}>
            <Link />
            {t(pairing.busy ? 'Connecting…' : 'Connect')}
          </Button>
          <Button variant="ghost" isDisabled={pairing.busy} onPress={() => onModeChange(undefined)}>
            {t('Cancel')}
          </Button>
        </div>
        <FormError text={problem ?? pairing.error} />
      </div>
    )
  }
  if (mode === 'ssh') {
    const close = () => onModeChange(undefined)
    return (
      <Suspense>
        <SshConnectionForm onConnected={close} onCancel={close} />
      </Suspense>
    )
  }
  return (
    <div className="flex flex-wrap gap-2">
      <Button variant="secondary" onPress={() => onModeChange('direct')}>
        <Link />
        {t('Pair with link')}
      </Button>
      {hasClientCapability('nativeSsh') && (
        <Button variant="secondary" onPress={() => onModeChange('ssh')}>
          <SquareTerminal />
          {t('SSH')}
        </Button>
      )}
    </div>
  )
}

/**
 * Defined outside the component so that the ref keeps its identity. React would call an inline
 * function again after each render and pull the focus back into the field.
 */
const focusOnce = (input: HTMLInputElement | null) => input?.focus()
