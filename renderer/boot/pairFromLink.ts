import { translateErrorMessage } from '../frame/text/describeError.ts'
import { t } from '../frame/text/t.ts'
import { clearSubjectFailure, showSubjectFailure } from '../frame/toast/subjectFailure.ts'
import { toast } from '../frame/toast/toast.ts'
import { runKeyedAction } from '../remote/keyedActions.ts'
import {
  normalizePairingEndpoint,
  PAIRING_LINK_ACTION,
  pairingFingerprint,
  parsePairingLink,
  type PairingLink,
} from '../remote/pairing/pairingLink.ts'
import { remoteServerConnectionKey } from '../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../remote/servers/store.ts'
import type { RemoteServer } from '../remote/servers/types.ts'
import { RemoteRequestError } from '../runtime/client/errors.ts'

/**
 * The links that this page has already used for pairing, or is using now. If an attempt fails, its link is
 * removed from this set.
 */
const consumedPairingFingerprints = new Set<string>()

const endpointOf = ({ host, url }: PairingLink) => host ?? url.origin

/**
 * Pairs with the host that a link names, and removes the link from the page's address. Returns undefined if
 * the address contains no link, or one that was already used.
 */
export async function pairFromPairingLink(address: string): Promise<RemoteServer | undefined> {
  const link = parsePairingLink(address)
  if (!link) return undefined
  const fingerprint = pairingFingerprint(endpointOf(link), link.token)
  if (fingerprint && consumedPairingFingerprints.has(fingerprint)) return undefined
  consumedPairingFingerprints.add(fingerprint)
  try {
    const { pairServer } = useRemoteServersStore.getState()
    const endpoint = normalizePairingEndpoint(link.host ?? link.url.href)
    // Pass the complete link, because the store reads the credential and the certificate's fingerprint from
    // it.
    const server = await pairServer({ endpoint, token: address })
    history.replaceState(null, '', '/')
    return server
  } catch (error) {
    consumedPairingFingerprints.delete(fingerprint)
    throw error
  }
}

/** Pairs if the page's address contains a pairing link, and shows the user the result. */
export async function consumePairingLink(address: string): Promise<void> {
  const link = parsePairingLink(address)
  if (!link) return
  // Ask the user first if the link names another host, because anybody can send such a link.
  if (endpointOrigin(link) === location.origin) await pairWithFeedback(address)
  else askBeforePairing(address, link)
}

function endpointOrigin(link: PairingLink): string {
  try {
    return new URL(normalizePairingEndpoint(endpointOf(link))).origin
  } catch {
    return '' // Invalid address: the user is asked, and pairing then reports the error.
  }
}

function askBeforePairing(address: string, link: PairingLink) {
  toast.warning(
    t('Pair with {host}? Only do this if you trust that host: it gets the prompts and files you send.', {
      host: endpointOf(link),
    }),
    {
      // Keep the question open until the user answers or closes it.
      timeout: 0,
      actionProps: { children: t('Pair'), onPress: () => void pairWithFeedback(address) },
    },
  )
}

async function pairWithFeedback(address: string): Promise<void> {
  clearSubjectFailure('pairing')
  const progress = toast.info(t('Pairing with the host…'), { isLoading: true, timeout: 0 })
  try {
    await runKeyedAction(PAIRING_LINK_ACTION, () => pairFromPairingLink(address), { queue: true })
    toast.success(t('Connected'))
  } catch (error) {
    const isRefused = error instanceof RemoteRequestError && error.status === 401
    // If the host has rejected a link, it will always reject it, so don't try it again after a reload.
    if (isRefused) history.replaceState(null, '', '/')
    if (isRefused && (await isConnectedWith(address))) return
    showSubjectFailure('pairing', translateErrorMessage(error), {
      ...(!isRefused && {
        actionProps: { children: t('Retry'), onPress: () => void pairWithFeedback(address) },
      }),
    })
  } finally {
    toast.close(progress)
  }
}

/**
 * Whether this page is already connected to the host of a link. Links only work once, but users may open one
 * again, for example from the browser's history, just to get back in.
 */
async function isConnectedWith(address: string): Promise<boolean> {
  await useRemoteServersStore.getState().connectAll()
  const { servers, runtime } = useRemoteServersStore.getState()
  const link = parsePairingLink(address)
  const isOnline = (server: RemoteServer) => runtime[remoteServerConnectionKey(server)]?.status === 'online'
  return Boolean(
    link && servers.some((server) => server.endpoint === endpointOrigin(link) && isOnline(server)),
  )
}
