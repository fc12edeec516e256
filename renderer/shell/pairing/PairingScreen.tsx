/*
 * Lets the user pair with a host, by a link form in the normal layout, or by camera, photo or
 * manual entry in the mobile one. A single `usePairingActions` result is created at the top and
 * passed down, so every way of pairing shares the same busy state and error. `TouchPairing` shows
 * at most one of its scanner and its drawer, and pairing goes on after either has closed.
 */
import { Download, QrCode } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { useHasBeenTrue } from '../../frame/util/useHasBeenTrue.ts'
import { useWebAppInstallOffer, webAppInstallOffer } from '../../frame/util/webAppInstallOffer.ts'
import { WelcomeBackdrop } from '../firstRun/WelcomeBackdrop.tsx'
import { Ripples, WelcomeAppIcon, WelcomeHero } from '../firstRun/WelcomeHero.tsx'
import { PairingDetailsDrawer } from './PairingDetailsDrawer.tsx'
import { QrPairingScanner } from './QrPairingScanner.tsx'
import { type PairingActions, usePairingActions } from './usePairingActions.ts'

/** Shown in a browser instead of the workspace while it has no host. */
export function PairingScreen() {
  const pairing = usePairingActions()
  const { mobile } = useResponsiveMenuMode()
  // If several hosts refuse this device, the message names the last one in the list. Without any,
  // the general text is shown.
  const refusing = useRemoteServersStore(({ servers }) => servers.findLast(({ isRefused }) => isRefused))
  // Stays true after the first attempt, so the icon's intro doesn't play again when an attempt
  // fails.
  const hasTried = useHasBeenTrue(pairing.busy)
  const isInstallable = useWebAppInstallOffer()
  const icon = (
    <div className="relative">
      {pairing.busy && <Ripples className="-m-8" />}
      <WelcomeAppIcon intro={!hasTried} />
    </div>
  )
  return (
    <main className="size-full">
      <WelcomeBackdrop>
        <WelcomeHero icon={icon}>
          {refusing
            ? t(
                '{host} no longer recognises this device. Pair it again. Your unsent messages are still here.',
                {
                  host: refusing.label,
                },
              )
            : t(
                mobile
                  ? 'Pair this device with the computer that runs your agents.'
                  : 'Pair this browser with the computer that runs your agents.',
              )}
        </WelcomeHero>
        <div className="flex w-full max-w-md flex-col gap-2">
          {mobile ? <TouchPairing pairing={pairing} /> : <PairingLinkForm pairing={pairing} />}
        </div>
        {isInstallable && (
          <Button variant="ghost" isDisabled={pairing.busy} onPress={webAppInstallOffer.accept}>
            <Download />
            {t('Install as an app')}
          </Button>
        )}
      </WelcomeBackdrop>
    </main>
  )
}

function PairingLinkForm({ pairing }: { pairing: PairingActions }) {
  const [link, setLink] = useState('')
  // Enter doesn't pass through the button, so blank input has to be stopped here too.
  const submit = () => link.trim() && pairing.pairFromValue(link)
  return (
    <>
      <div className="flex items-end gap-2">
        <TextField
          autoFocus
          label={t('Pairing link')}
          inputMode="url"
          isReadOnly={pairing.busy}
          value={link}
          onEnter={submit}
          onChange={(typed) => {
            // The error belongs to the link that was sent, so it goes away at the first edit.
            setLink(typed)
            pairing.clearError()
          }}
        />
        <Button isDisabled={link.trim() === ''} isPending={pairing.busy} onPress={submit}>
          {t(pairing.busy ? 'Pairing…' : 'Pair')}
        </Button>
      </div>
      <FormError text={pairing.error} />
      <p className="text-xs text-muted">
        {rich(
          'To get a link, press <key>Enter</key> in the terminal where Quorvane is running. Each link works once, for ten minutes.',
          { key: <kbd /> },
        )}
      </p>
    </>
  )
}

function TouchPairing({ pairing }: { pairing: PairingActions }) {
  // One value for both, so opening the drawer from the scanner closes the scanner in the same
  // step.
  const [shown, setShown] = useState<'scanner' | 'drawer'>()
  // Set for a scanned code that isn't a pairing code. Failures of pairing itself arrive in
  // `pairing.error`.
  const [rejection, setRejection] = useState<string>()
  const photo = useRef<HTMLInputElement>(null)
  // Without an argument, closes whatever is shown. It also clears the rejection, so the scanner
  // never reopens with the message of an earlier code.
  function show(next?: typeof shown) {
    setShown(next)
    setRejection(undefined)
  }
  // The result tells the scanner whether the code was accepted. An unrelated QR code gives false,
  // and the scanner stays open with the rejection. A pairing code closes the scanner, and the
  // button below it shows the progress.
  function takeCode(text: string): boolean {
    const isTaken = pairing.pairFromScan(text)
    if (isTaken) show()
    else setRejection(t("That isn't a pairing code."))
    return isTaken
  }
  // The error is hidden here while the drawer is open, because `PairingFields` shows the same one.
  // The file input is outside the scanner, since choosing a photo unmounts the scanner before the
  // file arrives.
  return (
    <>
      <Button fullWidth size="lg" isPending={pairing.busy} onPress={() => show('scanner')}>
        <QrCode />
        {t(pairing.busy ? 'Pairing…' : 'Scan pairing code')}
      </Button>
      <Button
        fullWidth
        size="lg"
        variant="secondary"
        aria-expanded={shown === 'drawer'}
        onPress={() => show('drawer')}
      >
        {t('Enter manually')}
      </Button>
      {shown !== 'drawer' && <FormError text={pairing.error} />}
      <PairingDetailsDrawer isOpen={shown === 'drawer'} onClose={() => show()} pairing={pairing} />
      <input
        ref={photo}
        hidden
        type="file"
        accept="image/*"
        onChange={({ target }) => {
          // Take the file out before the reset below, which empties the input's list. If nothing
          // was chosen, `file` is undefined and no pairing starts.
          const [file] = target.files ?? []
          // Without the reset, choosing the same photo again would fire no change event, so a
          // failed photo couldn't be retried.
          target.value = ''
          if (file) void pairing.pairFromPhoto(file)
        }}
      />
      {shown === 'scanner' && (
        <QrPairingScanner
          onResult={takeCode}
          rejection={rejection}
          onCancel={() => show()}
          onEnterManually={() => show('drawer')}
          onPickPhoto={() => {
            // Both steps run within the user's press, because browsers open a file picker only in
            // response to a user action.
            show()
            photo.current?.click()
          }}
        />
      )}
    </>
  )
}
