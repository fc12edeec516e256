/*
 * Shows either a scanner or a sheet with the pairing fields, both fed by the same pairing actions
 * and form state. A scanned code is passed straight on to pairing, whereas a photo only fills in
 * the fields. The caller's onClose serves both for closing the sheet and as the callback for a
 * finished pairing.
 */
import { Download, ScanLine } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../../frame/text/t.ts'
import { useWebAppInstallOffer, webAppInstallOffer } from '../../../frame/util/webAppInstallOffer.ts'
import { decodeQrImage } from '../../../shell/pairing/decodeQr.ts'
import { PairingFields, readPairingLink, usePairingForm } from '../../../shell/pairing/PairingFields.tsx'
import { showPhotoProblem } from '../../../shell/pairing/photoProblem.ts'
import { QrPairingScanner } from '../../../shell/pairing/QrPairingScanner.tsx'
import { usePairingActions } from '../../../shell/pairing/usePairingActions.ts'

/** Pairs a phone with another host: with a QR code, a link, or an address and code. */
export function PhonePairingSheet({
  initialEndpoint = '',
  onClose,
}: {
  initialEndpoint?: string | undefined
  onClose: () => void
}) {
  const [isScanning, setScanning] = useState(false)
  const [rejection, setRejection] = useState<string>()
  const photo = useRef<HTMLInputElement>(null)
  const pairing = usePairingActions({ onPaired: onClose })
  const form = usePairingForm(pairing, initialEndpoint)
  const isInstallable = useWebAppInstallOffer()

  // Returns whether the code was accepted. After a refusal the scanner stays open and shows the
  // reason, so the user can try another code.
  function takeCode(text: string): boolean {
    const found = readPairingLink(text)
    // The order matters: pairFromScan gets only text that could be read as a pairing link. If it
    // refuses that text, the user sees the same message as for an unreadable one.
    if (!found || !pairing.pairFromScan(text)) {
      setRejection(t("That isn't a pairing code."))
      return false
    }
    setScanning(false)
    // Fills the fields of the sheet that now replaces the scanner. Values in found override the
    // raw text if both contain a link.
    form.change({ link: text, ...found })
    return true
  }
  async function takePhoto(file: File): Promise<void> {
    try {
      // Two problems are told apart: an image without a pairing link, and an image whose decoding
      // throws. In both cases the fields keep their values.
      const found = readPairingLink((await decodeQrImage(file)) ?? '')
      if (found) form.change(found)
      else showPhotoProblem(t('There is no pairing code in this image.'))
    } catch {
      showPhotoProblem(t("This image couldn't be read."))
    }
  }

  return (
    <>
      <input
        ref={photo}
        hidden
        type="file"
        accept="image/*"
        aria-label={t('Photo of the pairing code')}
        onChange={({ target }) => {
          // If nothing was chosen, file is undefined and nothing happens. Take the file out before
          // the reset below, because resetting the input empties its list.
          const [file] = target.files ?? []
          target.value = '' // Lets the user choose the same photo again.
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
            // Works although the scanner is closing, because the hidden input is rendered beside
            // both views and stays mounted.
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
                // Without this, the refusal from an earlier scan would still be shown when the
                // scanner opens again.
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
            <PairingFields {...form} />
          </div>
        </MobileSheet>
      )}
    </>
  )
}
