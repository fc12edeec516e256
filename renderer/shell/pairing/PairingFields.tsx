/*
 * Collects either a pairing link or an address with a credential, and passes it to the pairing
 * actions. The state is in `usePairingForm`, apart from the fields, so that the component around
 * them can own it. Each edit goes through `change`, which also clears the last error.
 */
import { ClipboardPaste } from 'lucide-react'
import { useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { t } from '../../frame/text/t.ts'
import { normalizePairingEndpoint, parsePairingLink } from '../../remote/pairing/pairingLink.ts'
import type { PairingActions } from './usePairingActions.ts'

type Typed = { link: string; address: string; credential: string }
export type PairingForm = ReturnType<typeof usePairingForm>

/** The state of the form for pairing without the camera. `change` replaces some of its fields. */
export function usePairingForm(pairing: PairingActions, address = '') {
  // `address` is only the initial value; passing another one later doesn't change the field.
  const [typed, setTyped] = useState<Typed>({ link: '', address, credential: '' })
  function change(patch: Partial<Typed>): void {
    setTyped((before) => ({ ...before, ...patch }))
    pairing.clearError()
  }
  return { typed, change, pairing }
}

/** Fields for a pairing link, or for the address and the credential that it would contain. */
export function PairingFields({ typed, change, pairing }: PairingForm) {
  const { link, address, credential } = typed
  // A link is enough by itself, otherwise both other fields are needed. An address with a
  // credential of only spaces can't be submitted.
  const canPair = !pairing.busy && Boolean(link.trim() || (address.trim() && credential.trim()))
  function pair(): void {
    // Enter in a field calls this directly, so the disabled button alone wouldn't stop an
    // incomplete form.
    if (!canPair) return
    // The link wins if all the fields are filled in.
    if (link.trim()) pairing.pairFromValue(link)
    else pairing.pairFromCredentials(address, credential)
  }
  // Reading the clipboard fails if the user or the browser refuses it; the form then stays as it
  // is. Empty clipboard text doesn't erase a link that was already typed.
  const paste = () =>
    ignoreFailure(navigator.clipboard.readText().then((text) => text && change({ link: text })))
  const field = { isDisabled: pairing.busy, onEnter: pair }

  // A complete link pasted into the address or credential field is split over both. Any other text
  // makes `readPairingLink` return undefined, and `??` then stores it as typed.
  return (
    <>
      <div className="flex items-end gap-1">
        <TextField
          {...field}
          label={t('Pairing link')}
          placeholder={t('Paste the link shown by the host')}
          inputMode="url"
          value={link}
          onChange={(text) => change({ link: text })}
        />
        <IconButton
          label={t('Paste')}
          tooltip={false}
          isDisabled={pairing.busy || !navigator.clipboard?.readText}
          onPress={paste}
        >
          <ClipboardPaste />
        </IconButton>
      </div>
      <p className="text-center text-xs text-muted">{t('or')}</p>
      <TextField
        {...field}
        label={t('Host address')}
        inputMode="url"
        value={address}
        onChange={(text) => change(readPairingLink(text) ?? { address: text })}
      />
      <TextField
        {...field}
        label={t('Credential')}
        type="password"
        value={credential}
        onChange={(text) => change(readPairingLink(text) ?? { credential: text })}
      />
      <FormError text={pairing.error} />
      <Button fullWidth size="lg" isDisabled={!canPair} isPending={pairing.busy} onPress={pair}>
        {t(pairing.busy ? 'Pairing…' : 'Pair')}
      </Button>
    </>
  )
}

/** Returns the address and the credential of a complete pairing link. */
export function readPairingLink(text: string): Pick<Typed, 'address' | 'credential'> | undefined {
  const link = parsePairingLink(text)
  if (!link) return undefined
  try {
    // A link that names no host is itself the address, so its whole URL is normalised.
    return { address: normalizePairingEndpoint(link.host ?? link.url.href), credential: link.token }
  } catch {
    return undefined // The link's host isn't a valid address.
  }
}
