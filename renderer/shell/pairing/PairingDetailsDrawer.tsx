import { ClipboardPaste } from 'lucide-react'
import { useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { t } from '../../frame/text/t.ts'
import type { PairingActions } from './usePairingActions.ts'

/** Pairing without the camera: by a link, or by an address and a token. */
export function PairingDetailsDrawer({
  isOpen,
  onClose,
  pairing,
}: {
  isOpen: boolean
  onClose: () => void
  pairing: PairingActions
}) {
  const [typed, setTyped] = useState({ link: '', address: '', token: '' })
  const { link, address, token } = typed
  const canPair = !pairing.busy && Boolean(link.trim() || (address.trim() && token.trim()))
  function submit() {
    if (!canPair) return
    if (link.trim()) pairing.pairFromValue(link)
    else pairing.pairFromCredentials(address, token)
  }
  const field = (name: keyof typeof typed) => ({
    value: typed[name],
    isDisabled: pairing.busy,
    onEnter: submit,
    onChange(value: string) {
      setTyped((before) => ({ ...before, [name]: value }))
      pairing.clearError()
    },
  })
  const paste = () =>
    ignoreFailure(navigator.clipboard.readText().then((text) => text && field('link').onChange(text)))
  return (
    <MobileSheet isOpen={isOpen} onClose={onClose} label={t('Enter by hand')}>
      <div className="m-sheet-head">{t('Enter by hand')}</div>
      <div className="flex flex-col gap-3 overflow-y-auto px-4 pb-1">
        <div className="flex items-end gap-1">
          <TextField {...field('link')} label={t('Pairing link')} inputMode="url" />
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
        <TextField {...field('address')} label={t('Address of the host')} inputMode="url" />
        <TextField {...field('token')} label={t('Credential')} type="password" />
        <FormError text={pairing.error} />
        <Button fullWidth size="lg" isDisabled={!canPair} isPending={pairing.busy} onPress={submit}>
          {t(pairing.busy ? 'Pairing…' : 'Pair')}
        </Button>
      </div>
    </MobileSheet>
  )
}
