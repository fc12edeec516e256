import { clientDraftPersistenceError } from '../../frame/text/clientDraftPersistenceError.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { BrowserFiles } from '../../runtime/ports.ts'
import { ports as statePorts } from '../../state/ports.ts'
import { withClient } from '../clients/withClient.ts'
import { pickBrowserFiles } from './pickBrowserFiles.ts'

/**
 * Stores files in the browser until their draft is sent. Returns the paths in the same order, and shows an
 * error for each file that couldn't be stored.
 */
export async function stageFilesAsDraftAssets(files: readonly File[]): Promise<string[]> {
  const drafts = requireDrafts()
  const assets = files.map((file) => drafts.stageAsset(file, file.name))
  const results = await Promise.allSettled(assets.map(({ saved }) => saved))
  for (const [index, result] of results.entries())
    if (result.status === 'rejected') showFailure(describeFailure(result.reason, files[index]?.name ?? ''))
  return assets.filter((_, index) => results[index]?.status === 'fulfilled').map(({ path }) => path)
}

/**
 * Returns the error to show for a file that couldn't be stored. An unreadable file is probably a dropped
 * folder, which browsers provide as a file.
 */
function describeFailure(reason: unknown, name: string): Error {
  const isUnreadable = reason instanceof DOMException && /^Not(?:Found|Readable)Error$/.test(reason.name)
  return isUnreadable
    ? new Error(t("{name} can't be read. Attach files instead of a folder.", { name }))
    : clientDraftPersistenceError(reason)
}

function requireDrafts() {
  if (statePorts.clientDrafts) return statePorts.clientDrafts
  throw clientDraftPersistenceError()
}

/**
 * File functions for composers whose host is on another machine than the window. Attachments stay in the
 * browser until the message is sent.
 */
export const browserFiles: BrowserFiles = {
  pickFiles: async (options) => stageFilesAsDraftAssets(await pickBrowserFiles(options?.filters)),
  importFiles: stageFilesAsDraftAssets,
  stageClientDraftAsset: (blob, name) => requireDrafts().stageAsset(blob, name),
  clientDraftPersistenceError,
}

interface ClipboardImage {
  threadId: string
  extension: string
  data: Uint8Array
}

/** Uploads a pasted image to the thread's host, and resolves with its path. */
export function saveClipboardImage(key: string, image: ClipboardImage): Promise<string> {
  return withClient(key, (client) => uploadClipboardImage(client, image))
}

export function pickAndUploadFiles(key: string, threadId: string): Promise<string[]> {
  return withClient(key, async (client) => uploadFiles(client, threadId, await pickBrowserFiles()))
}

type UploadClient = Pick<RemoteHostClient, 'uploadAttachment'>

/** Uploads a pasted image under a unique name, since pasted images don't have one. */
export function uploadClipboardImage(
  client: UploadClient,
  { threadId, extension, data }: ClipboardImage,
): Promise<string> {
  const fileName = `clipboard-${crypto.randomUUID()}.${extension || 'png'}`
  return client.uploadAttachment({ threadId, fileName, data })
}

/** Uploads one file at a time, because several large ones would delay all other requests. */
export async function uploadFiles(
  client: UploadClient,
  threadId: string,
  files: readonly File[],
): Promise<string[]> {
  const paths: string[] = []
  for (const file of files) {
    const data = new Uint8Array(await file.arrayBuffer())
    paths.push(await client.uploadAttachment({ threadId, fileName: file.name, data }))
  }
  return paths
}
