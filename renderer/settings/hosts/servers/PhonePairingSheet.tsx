import { ClipboardPaste, Download, ScanLine } from 'lucide-react'
import { useRef, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import { useWebAppInstallOffer, webAppInstallOffer } from '../../../frame/util/webAppInstallOffer.ts'
import { normalizePairingEndpoint, parsePairingLink } from '../../../remote/pairing/pairingLink.ts'
import { decodeQrImage } from '../../../shell/pairing/decodeQr.ts'
import { showPhotoProblem } from '../../../shell/pairing/photoProblem.ts'
import { QrPairingScanner } from '../../../shell/pairing/QrPairingScanner.tsx'
import { usePairingActions } from '../../../shell/pairing/usePairingActions.ts'
import { PageTextField } from './PageTextField.tsx'

type Typed = { link: string; address: string; credential: string }

/** Pairs a phone with one more host: by its code, its link, or what stands in it. */
export function PhonePairingSheet({
  initialEndpoint = '',
  onClose,
}: {
  initialEndpoint?: string | undefined
  onClose: () => void
}) {
  const [typed, setTyped] = useState<Typed>({ link: '', address: initialEndpoint, credential: '' })
  const [isScanning, setScanning] = useState(false)
  const [rejection, setRejection] = useState<string>()
  const photo = useRef<HTMLInputElement>(null)
  const pairing = usePairingActions({ onPaired: onClose })
  const isInstallable = useWebAppInstallOffer()
  const { link, address, credential } = typed
  const canConnect = !pairing.busy && Boolean(link.trim() || (address.trim() && credential.trim()))

  function change(patch: Partial<Typed>): void {
    setTyped((before) => ({ ...before, ...patch }))
    pairing.clearError()
  }
  function connect(): void {
    if (!canConnect) return
    if (link.trim()) pairing.pairFromValue(link)
    else pairing.pairFromCredentials(address, credential)
  }
  function takeCode(text: string): boolean {
    const found = readLink(text)
    if (!found || !pairing.pairFromScan(text)) {
      setRejection(t("That isn't a pairing code."))
      return false
    }
    setScanning(false)
    setTyped({ link: text, ...found })
    return true
  }
  async function takePhoto(file: File): Promise<void> {
    try {
      const found = readLink((await decodeQrImage(file)) ?? '')
      if (found) change(found)
      else showPhotoProblem(t('There is no pairing code in this picture.'))
    } catch {
      showPhotoProblem(t("This picture couldn't be read."))
    }
  }
  const paste = () =>
    ignoreFailure(navigator.clipboard.readText().then((text) => text && change({ link: text })))

  return (
    <>
      <input
        ref={photo}
        hidden
        type="file"
        accept="image/*"
        aria-label={t('Photo of the pairing code')}
        onChange={({ target }) => {
          const [file] = target.files ?? []
          target.value = '' // The same photo can be chosen again.
          if (file) void takePhoto(file)
        }}
      />
      {isScanning ? (
        <QrPairingScanner
          onResult={takeCode}
          rejection={rejection}
          onCancel={() => setScanning(false)}
          onEnterManually={() => setScanning(false)}
          onPickPhoto={() => {
            setScanning(false)
            photo.current?.click()
          }}
        />
      ) : (
        <MobileSheet label={t('Pair a host')} onClose={onClose}>
          <div className="m-sheet-head">{t('Pair a host')}</div>
          <div className="flex flex-col gap-3 overflow-y-auto px-4 pb-1 *:shrink-0">
            <p className="text-muted">
              {t('Open remote access on the host, then scan its code or paste its link.')}
            </p>
            <Button
              fullWidth
              size="lg"
              variant="secondary"
              isDisabled={pairing.busy}
              onPress={() => {
                setRejection(undefined)
                setScanning(true)
              }}
            >
              <ScanLine />
              {t('Scan pairing code')}
            </Button>
            {isInstallable && (
              <Button
                fullWidth
                size="lg"
                variant="ghost"
                isDisabled={pairing.busy}
                onPress={webAppInstallOffer.accept}
              >
                <Download />
                {t('Install as an app')}
              </Button>
            )}
            <div className="flex items-center gap-1">
              <PageTextField
                ariaLabel={t('Pairing link')}
                placeholder={t('Paste the link shown by the host')}
                inputMode="url"
                isDisabled={pairing.busy}
                value={link}
                onChange={(text) => change({ link: text })}
                onEnter={connect}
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
            <p className="text-sm font-medium">{t('Enter address and credential')}</p>
            <TextField
              label={t('Host address')}
              inputMode="url"
              isDisabled={pairing.busy}
              value={address}
              onChange={(text) => change(readLink(text) ?? { address: text })}
              onEnter={connect}
            />
            <TextField
              label={t('Credential')}
              type="password"
              isDisabled={pairing.busy}
              value={credential}
              onChange={(text) => change(readLink(text) ?? { credential: text })}
              onEnter={connect}
            />
            <FormError text={pairing.error} />
            <Button fullWidth size="lg" isDisabled={!canConnect} isPending={pairing.busy} onPress={connect}>
              {t(pairing.busy ? 'Pairing…' : 'Connect')}
            </Button>
          </div>
        </MobileSheet>
      )}
    </>
  )
}

/** The address and the credential that a whole pairing link holds. */
function readLink(text: string): Pick<Typed, 'address' | 'credential'> | undefined {
  const link = parsePairingLink(text)
  if (!link) return undefined
  try {
    return { address: normalizePairingEndpoint(link.host ?? link.url.href), credential: link.token }
  } catch {
    return undefined // It names a host that is no address.
  }
}
