import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { MediaTicketRenewal } from '../../contracts/records/hosts/mediaTicket.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { pathBasename } from '../../frame/util/paths.ts'
import { getRemoteBridgeClient } from '../../remote/browserClient/boundHost.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { readBridge } from '../../runtime/bridge.ts'
import type { MediaSource } from '../../runtime/client/files.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { getManagedAuthority } from '../../runtime/managed/authority.ts'
import { openSystemBrowserUrl } from '../../runtime/values/links.ts'
import { chatMediaRequest } from './chatMediaRequest.ts'

/** A temporary address at which a host serves a file. */
export type ChatMediaSource = MediaSource & {
  renew: (signal?: AbortSignal) => Promise<MediaTicketRenewal>
  readImageBytes: () => Promise<Uint8Array<ArrayBuffer>>
  /**
   * Releases the address. The host goes on serving the file until all reads in progress have ended. May be
   * called more than once.
   */
  release: () => Promise<void>
}

const READ_TIMEOUT_MS = 20_000

export function createChatMediaSource(
  location: ProjectLocation,
  path: string,
  signal?: AbortSignal,
): Promise<ChatMediaSource> {
  return withServingClient(location, async (client) => {
    const source = await client.createMediaSource(chatMediaRequest(location, path), signal)
    const image = source.contentType.startsWith('image/') && !isSameOrigin(source.url)
    const objectUrl = image && URL.createObjectURL(await readImage(client, source))
    const reads: Promise<unknown>[] = []
    let released: Promise<void> | undefined
    return {
      ...source,
      url: objectUrl || (await loadableUrl(client, source)),
      renew: (renewal) => client.renewMediaSource(source.ticket, renewal),
      async readImageBytes() {
        if (released) throw new Error('Media source was released.')
        const timeout = AbortSignal.timeout(READ_TIMEOUT_MS)
        const read = client.fetchMediaImageBytes(source, timeout).catch((error: unknown) => {
          throw timeout.aborted ? new Error('Media image read timed out.') : error
        })
        reads.push(read.then(ignore, ignore))
        return read
      },
      release() {
        if (objectUrl) URL.revokeObjectURL(objectUrl)
        return (released ??= Promise.all(reads).then(() => client.releaseMediaSource(source.ticket)))
      },
    }
  })
}

const ignore = () => undefined

const isSameOrigin = (url: string) => new URL(url).origin === window.location.origin

/**
 * Returns an address that the page and the user's browser can load. They don't accept a self-signed
 * certificate, so the desktop shell relays the files of such hosts.
 */
async function loadableUrl(client: RemoteHostClient, { url }: MediaSource): Promise<string> {
  const { pinnedCertFingerprint: certFingerprint } = client
  const relay = certFingerprint && url.startsWith('https:') && readBridge()?.relayHostFile
  return relay ? relay({ url, certFingerprint }) : url
}

/** Reads an image through the client, because the page itself may only load images of its own host. */
async function readImage(client: RemoteHostClient, source: MediaSource): Promise<Blob> {
  const bytes = await client.fetchMediaImageBytes(source, AbortSignal.timeout(READ_TIMEOUT_MS))
  return new Blob([bytes], { type: source.contentType })
}

/**
 * Downloads a file, and resolves once a browser has started to. The file's temporary address then expires by
 * itself, because no event reports the end of a download.
 */
export function downloadChatFile(
  location: ProjectLocation,
  path: string,
  signal?: AbortSignal,
): Promise<void> {
  return withServingClient(location, async (client) => {
    const request = { ...chatMediaRequest(location, path), disposition: 'attachment' as const }
    const source = await client.createMediaSource(request, signal)
    try {
      const url = await loadableUrl(client, source)
      signal?.throwIfAborted()
      if (hasClientCapability('nativeShell')) return await openSystemBrowserUrl(url)
      Object.assign(document.createElement('a'), {
        href: url,
        download: pathBasename(path),
        rel: 'noreferrer noopener',
      }).click()
    } catch (error) {
      ignoreFailure(client.releaseMediaSource(source.ticket))
      throw error
    }
  })
}

async function withServingClient<Result>(
  { remoteServerId }: ProjectLocation,
  work: (client: RemoteHostClient) => Promise<Result>,
): Promise<Result> {
  if (remoteServerId) return withClient(remoteServerId, work)
  const client = getRemoteBridgeClient() ?? getManagedAuthority()?.client
  if (!client) throw new Error(t('No connected host can provide this file.'))
  return work(client)
}
