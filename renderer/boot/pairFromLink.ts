import { translateErrorMessage } from '../frame/text/describeError.ts'
import { t } from '../frame/text/t.ts'
import { settleFailure, tellFailure } from '../frame/toast/subjectFailure.ts'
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

/** Links that this page has paired with, or is pairing with. A failed attempt frees its link again. */
const consumedPairingFingerprints = new Set<string>()

const endpointOf = ({ host, url }: PairingLink) => host ?? url.origin

/**
 * Pairs with the host that a link names, and takes the link out of the page's address. Nothing when the address holds
 * no link, or one that was used already.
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
    // The store takes credential and certificate fingerprint out of the whole address.
    const server = await pairServer({ endpoint, token: address })
    history.replaceState(null, '', '/')
    return server
  } catch (error) {
    consumedPairingFingerprints.delete(fingerprint)
    throw error
  }
}

/** Uses a pairing link in the page's address, and tells the user how it went. */
export async function consumePairingLink(address: string): Promise<void> {
  const link = parsePairingLink(address)
  if (!link) return
  // Anybody can send a link to this page that names a host of their own.
  if (endpointOrigin(link) === location.origin) await pairWithFeedback(address)
  else askBeforePairing(address, link)
}

function endpointOrigin(link: PairingLink): string {
  try {
    return new URL(normalizePairingEndpoint(endpointOf(link))).origin
  } catch {
    return '' // Not an address at all: the user is asked, and pairing then says what is wrong.
  }
}

function askBeforePairing(address: string, link: PairingLink) {
  toast.warning(
    t('Pair with {host}? Only do this if you trust that host: it gets the prompts and files you send.', {
      host: endpointOf(link),
    }),
    {
      // Pair with …?
      timeout: 0,
      actionProps: { children: t('Pair'), onPress: () => void pairWithFeedback(address) },
    },
  )
}

async function pairWithFeedback(address: string): Promise<void> {
  settleFailure('pairing')
  const progress = toast.info(t('Pairing with the host…'), { isLoading: true, timeout: 0 })
  try {
    await runKeyedAction(PAIRING_LINK_ACTION, () => pairFromPairingLink(address), { queue: true })
    toast.success(t('Connected'))
  } catch (error) {
    const isRefused = error instanceof RemoteRequestError && error.status === 401
    // A link that the host refused once is refused for ever, also after a reload.
    if (isRefused) history.replaceState(null, '', '/')
    if (isRefused && (await isConnectedWith(address))) return
    tellFailure('pairing', translateErrorMessage(error), {
      ...(!isRefused && {
        actionProps: { children: t('Retry'), onPress: () => void pairWithFeedback(address) },
      }),
    })
  } finally {
    toast.close(progress)
  }
}

/** Links work once. Who opens one again, from the browser's history perhaps, only wants to get back in. */
async function isConnectedWith(address: string): Promise<boolean> {
  await useRemoteServersStore.getState().connectAll()
  const { servers, runtime } = useRemoteServersStore.getState()
  const link = parsePairingLink(address)
  const isOnline = (server: RemoteServer) => runtime[remoteServerConnectionKey(server)]?.status === 'online'
  return Boolean(
    link && servers.some((server) => server.endpoint === endpointOrigin(link) && isOnline(server)),
  )
}
