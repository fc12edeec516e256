import { useRef, useState } from 'react'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import {
  beginPairingIntent,
  commitPairingIntent,
  failPairingIntent,
  type PairingIntentState,
  resetPairingIntent,
} from '../../remote/pairing/pairingIntent.ts'
import { normalizePairingEndpoint, parsePairingLink } from '../../remote/pairing/pairingLink.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { decodeQrImage } from './decodeQr.ts'
import { showPhotoProblem } from './photoProblem.ts'

export type PairingActions = ReturnType<typeof usePairingActions>

/** Every way to pair with a host by hand: a link, an address with its token, a photo of the code. */
export function usePairingActions({ onPaired }: { onPaired?: () => void } = {}) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const intent = useRef<PairingIntentState>('idle')
  const refuse = () => setError(t("This isn't a pairing link. Copy it again from the host."))

  async function pair(address: string, credential: string, token = credential): Promise<void> {
    const endpoint = endpointOf(address)
    const { state, began } = beginPairingIntent(
      resetPairingIntent(intent.current, endpoint, credential),
      endpoint,
      credential,
    )
    if (!began) return refuse()
    intent.current = state
    setError(undefined)
    setBusy(true)
    try {
      const { pairServer, connectAll } = useRemoteServersStore.getState()
      await pairServer({ endpoint, token })
      intent.current = commitPairingIntent(intent.current, endpoint, credential)
      onPaired?.()
      await connectAll()
    } catch (failure) {
      intent.current = failPairingIntent(intent.current, endpoint, credential)
      setError(translateErrorMessage(failure))
    }
    setBusy(false)
  }

  /** Returns false if the text isn't a pairing link. */
  function pairFromScan(text: string): boolean {
    const link = parsePairingLink(text)
    // Passes the whole link, because it may also contain the fingerprint of the host's certificate.
    if (link) void pair(link.host ?? link.url.href, link.token, text)
    return link !== undefined
  }

  return {
    busy,
    error,
    clearError: () => setError(undefined),
    pairFromScan,
    pairFromValue(text: string): void {
      if (!pairFromScan(text)) refuse()
    },
    pairFromCredentials: (address: string, token: string) => void pair(address, token.trim()),
    async pairFromPhoto(file: File): Promise<void> {
      try {
        if (!pairFromScan((await decodeQrImage(file)) ?? ''))
          showPhotoProblem(t('There is no pairing code in this image.'))
      } catch {
        showPhotoProblem(t("This image couldn't be read."))
      }
    },
  }
}

/** Returns an empty string if the text isn't a valid address. */
function endpointOf(address: string): string {
  try {
    return normalizePairingEndpoint(address)
  } catch {
    return ''
  }
}
