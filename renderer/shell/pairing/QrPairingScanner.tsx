/*
 * Fills the screen with a camera view that looks for a pairing code, and offers a photo or manual
 * entry instead. Mounting the video element starts the scan, whose state comes back through
 * `setState` and chooses between the viewfinder and an explanation of what went wrong. A text that
 * is read goes to `onResult`, whose return value decides whether the scan ends. Unmounting aborts
 * the scan, which also turns the camera off. The two buttons at the bottom are shown in every
 * state, so the user can go on without a camera.
 */
import { CameraOff, X } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { Dialog } from 'react-aria-components/Dialog'
import { Modal } from 'react-aria-components/Modal'
import { Button } from '../../frame/controls/Button.tsx'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { type Message, msg, t } from '../../frame/text/t.ts'
import { closePhotoProblem } from './photoProblem.ts'
import { type CameraState, scanWithCamera } from './scanWithCamera.ts'

const OTHER_WAYS = msg('Choose a photo of the code, or enter the link manually.')
/**
 * Has no entry for `starting` and `scanning`: a state that is missing here counts as no failure
 * and shows the viewfinder. A new failure state needs an entry, or the user reads 'Point the
 * camera at the code' instead of an explanation.
 */
const FAILURES: Partial<Record<CameraState, { title: Message; hint: Message }>> = {
  insecure: {
    title: msg('The camera needs a secure page'),
    hint: msg('Open this page over HTTPS, or enter the link manually.'),
  },
  denied: {
    title: msg('No access to the camera'),
    hint: msg("Allow the camera in your browser's settings, or enter the link manually."),
  },
  'no-camera': { title: msg('No camera found'), hint: OTHER_WAYS },
  error: { title: msg("The camera can't be used"), hint: OTHER_WAYS },
}

type Props = {
  /** Returns true to accept the code. Otherwise the scan goes on, and `rejection` may say why. */
  onResult: (text: string) => boolean
  rejection: string | undefined
  onCancel: () => void
  onPickPhoto: () => void
  onEnterManually: () => void
}

export function QrPairingScanner({ onResult, rejection, onCancel, onPickPhoto, onEnterManually }: Props) {
  // Kept in state and not in a ref, because the effect that starts the scan must run again once
  // the element exists.
  const [video, setVideo] = useState<HTMLVideoElement | null>(null)
  const [state, setState] = useState<CameraState>('starting')
  // Lets the running scan call the latest `onResult`. As a dependency of the effect, a new
  // function from the parent would restart the camera.
  const takeResult = useEffectEvent(onResult)
  useClosedByBack(true, onCancel)
  useEffect(closePhotoProblem, [])
  useEffect(() => {
    const closed = new AbortController()
    if (video) void scanWithCamera(video, { onResult: takeResult, onState: setState, signal: closed.signal })
    // Also covers a camera prompt that is still open: the scan checks the signal once the stream
    // arrives, and stops its tracks.
    return () => closed.abort()
  }, [video])

  const failure = FAILURES[state]
  return (
    <Modal isOpen onOpenChange={onCancel} className="dark fixed inset-0 z-50 bg-black text-foreground">
      <Dialog
        aria-label={t('Scan pairing code')}
        className="relative isolate flex size-full flex-col gap-4 p-4 pb-[max(1rem,env(safe-area-inset-bottom))] outline-none"
      >
        <video
          ref={setVideo}
          hidden={failure !== undefined}
          muted
          playsInline
          className="absolute inset-0 -z-10 size-full object-cover"
        />
        <IconButton
          size="lg"
          label={t('Close scanner')}
          tooltip={false}
          className="self-end text-foreground"
          onPress={onCancel}
        >
          <X />
        </IconButton>
        {failure ? (
          <EmptyState
            icon={CameraOff}
            title={t(failure.title)}
            description={t(failure.hint)}
            className="min-h-0 flex-1"
          />
        ) : (
          <div className="flex flex-1 flex-col items-center justify-center gap-4 text-center text-base">
            <div className="-z-10 aspect-square w-2/3 max-w-72 rounded-panel border-2 border-foreground shadow-[0_0_0_100vmax_var(--backdrop)]" />
            <p role="status">
              {t(state === 'starting' ? 'Starting camera…' : 'Point the camera at the code')}
            </p>
            {rejection && <p role="alert">{rejection}</p>}
          </div>
        )}
        <div className="grid grid-cols-2 gap-2">
          <Button fullWidth size="lg" variant="secondary" onPress={onPickPhoto}>
            {t('Choose photo')}
          </Button>
          <Button fullWidth size="lg" variant="secondary" onPress={onEnterManually}>
            {t('Enter manually')}
          </Button>
        </div>
      </Dialog>
    </Modal>
  )
}
