/*
 * Offers one pairing in several forms for the address that the user has picked. The address is
 * local state, and another tab only derives other values from the same `info`. The permissions
 * belong to `access`, and picking others calls `refresh` with the new role. During a refresh, the
 * QR code, the credential and the link are withheld, but the address stays. `Expiry` counts down
 * on its own timer, so its ticks don't render the whole panel again.
 */
import { ExternalLink, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { CopyRow } from './CopyRow.tsx'
import { chooseEndpoint, type EndpointId, listEndpoints, pairingAt, type ReadyAccess } from './endpoints.ts'
import { createQrImage } from './qrImage.ts'
import type { PairingRole, RemoteAccess } from './useRemoteAccess.ts'
import { openExternalWithToast } from '../../../runtime/values/links.ts'

type Props = { info: ReadyAccess; access: RemoteAccess }

/** Shows how to pair a device: the address, the permissions, and a QR code or link. */
export function PairingPanel({ info, access }: Props) {
  const [chosen, setChosen] = useState<EndpointId>()
  const endpoints = listEndpoints(info)
  // Worked out in each render and not stored, so the selection follows `info` when the available
  // endpoints change.
  const endpointId = chooseEndpoint(endpoints, chosen)
  // `endpointId` can be missing. Then `pairingAt` is called without an endpoint, and the tabs
  // below fall back to `local`.
  const pairing = pairingAt(info, endpointId && endpoints[endpointId])
  const { role, isRefreshing, hasLink, refresh } = access
  // Hide the old link until the host has created a new one, because the old one may grant more permissions
  // than the page now shows.
  const isShown = hasLink && !isRefreshing
  // Tailscale and the public address have no hint, which leaves the paragraph empty.
  const hints: Partial<Record<EndpointId, string>> = {
    local: t('Works on this computer only.'),
    lan: t('Works for devices in the same network.'),
  }
  // The public tab appears only if there is such an address, whereas the other three are always
  // there and get disabled without one.
  return (
    <section className="flex flex-col gap-4">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <SegmentedTabs
          ariaLabel={t('Address')}
          active={endpointId ?? 'local'}
          onChange={setChosen}
          tabs={[
            { id: 'local', label: t('Local'), disabled: !endpoints.local },
            { id: 'lan', label: t('Local network'), disabled: !endpoints.lan },
            { id: 'tailscale', label: t('Tailscale'), disabled: !endpoints.tailscale },
            ...(endpoints.public ? [{ id: 'public', label: t('Public address') } as const] : []),
          ]}
        />
        {endpointId && <p className="text-xs text-muted">{hints[endpointId]}</p>}
      </div>
      <div className="flex flex-col gap-4 lg:flex-row lg:gap-6">
        <div className="flex w-55 max-w-full shrink-0 flex-col gap-2">
          <PairingCode link={isShown ? pairing.link : undefined} />
          <div className="grid grid-cols-2 gap-2">
            <Button
              fullWidth
              variant="secondary"
              isDisabled={!isShown}
              onPress={() => openExternalWithToast(pairing.browserLink)}
            >
              <ExternalLink />
              {t('Open')}
            </Button>
            <Button
              fullWidth
              variant="secondary"
              isPending={isRefreshing}
              isDisabled={isRefreshing}
              onPress={() => refresh()}
            >
              <RefreshCw />
              {t('New code')}
            </Button>
          </div>
          <Expiry at={info.pairingExpiresAt} />
        </div>
        <div className="flex min-w-0 flex-1 flex-col gap-3">
          <div className="flex flex-col items-start gap-1">
            <SegmentedTabs<PairingRole>
              ariaLabel={t('What the device can do')}
              active={role}
              onChange={(next) => refresh(next)}
              tabs={[
                { id: 'operator', label: t('Full control') },
                { id: 'viewer', label: t(msg('View only', 'what a paired device may do')) },
              ]}
            />
            <p className="text-xs text-muted">
              {role === 'operator'
                ? t('Everything you can do here.')
                : t('Read threads and terminals, change nothing.')}
            </p>
          </div>
          <CopyRow
            label={t('Address')}
            value={pairing.address}
            copyLabel={t('Copy address')}
            failureMessage={t("The address couldn't be copied.")}
          />
          {isShown && pairing.credential && (
            <CopyRow
              label={t('Credential')}
              value={pairing.credential}
              copyLabel={t('Copy credential')}
              failureMessage={t("The credential couldn't be copied.")}
            />
          )}
          {isShown && (
            <CopyRow
              label={t('Pairing link')}
              value={pairing.link}
              copyLabel={t('Copy pairing link')}
              failureMessage={t("The pairing link couldn't be copied.")}
            />
          )}
        </div>
      </div>
    </section>
  )
}

/**
 * A missing `link` means that there is no current code to show. The `!` relies on `useLoaded` not
 * calling the function without a link.
 */
function PairingCode({ link }: { link: string | undefined }) {
  // If no image can be created, the user still has the link.
  const { value: image } = useLoaded(link, () => createQrImage(link!))
  // The colors are fixed and not taken from the theme, because scanners expect dark squares on a
  // light ground. `pixelated` keeps the squares sharp when the image is scaled.
  return (
    <div className="flex aspect-square w-full items-center justify-center rounded-md bg-white p-2 text-black">
      {image ? (
        <img src={image} alt={t('Pairing code')} className="size-full [image-rendering:pixelated]" />
      ) : (
        <PixelLoader size="md" />
      )}
    </div>
  )
}

function Expiry({ at }: { at: string }) {
  const [now, setNow] = useState(Date.now)
  // The empty dependency list suffices, because the timer doesn't use `at`: a new expiry time
  // takes effect in the render that delivers it. The cleanup stops the timer when the panel goes
  // away.
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  // Rounded up, so that the last fraction of a second still counts as valid: 0.3 seconds left give
  // 1, and the text changes only at 0 or below.
  const seconds = Math.ceil((Date.parse(at) - now) / 1000)
  // 65 seconds become `1:05`. Once the time is over, the result has no meaning, but it isn't shown
  // then.
  const countdown = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  return (
    <p className="text-center text-xs text-muted tabular-nums">
      {seconds > 0 ? t('Valid for {countdown}', { countdown }) : t('The code has expired. Make a new one.')}
    </p>
  )
}
