import { clientDraftPersistenceError } from '../../frame/text/clientDraftPersistenceError.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { BrowserFiles } from '../../runtime/ports.ts'
import { ports as statePorts } from '../../state/ports.ts'
import { withClient } from '../clients/withClient.ts'
import { pickBrowserFiles } from './pickBrowserFiles.ts'

/**
 * Keeps files with the drafts of this browser until the draft is sent. Answers their paths, in order, and says which
 * ones it could not keep.
 */
export async function stageFilesAsDraftAssets(files: readonly File[]): Promise<string[]> {
  const drafts = requireDrafts()
  const assets = files.map((file) => drafts.stageAsset(file, file.name))
  const results = await Promise.allSettled(assets.map(({ saved }) => saved))
  for (const [index, result] of results.entries())
    if (result.status === 'rejected') showFailure(describeFailure(result.reason, files[index]?.name ?? ''))
  return assets.filter((_, index) => results[index]?.status === 'fulfilled').map(({ path }) => path)
}

/** Browsers give a dropped folder as a file that can't be read. */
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

/** For composers of pages in a browser: whatever is attached stays in the browser until it is sent. */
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

/** Stores a pasted image with a thread on its host, and answers where. */
export function saveClipboardImage(key: string, image: ClipboardImage): Promise<string> {
  return withClient(key, (client) => uploadClipboardImage(client, image))
}

export function pickAndUploadFiles(key: string, threadId: string): Promise<string[]> {
  return withClient(key, async (client) => uploadFiles(client, threadId, await pickBrowserFiles()))
}

type UploadClient = Pick<RemoteHostClient, 'uploadAttachment'>

/** Each paste gets a name of its own: they all come without one. */
export function uploadClipboardImage(
  client: UploadClient,
  { threadId, extension, data }: ClipboardImage,
): Promise<string> {
  const fileName = `clipboard-${crypto.randomUUID()}.${extension || 'png'}`
  return client.uploadAttachment({ threadId, fileName, data })
}

/** One after the other: several large files at once would keep everything else waiting. */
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
