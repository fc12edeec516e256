import { clientDraftPersistenceError } from '../../frame/text/clientDraftPersistenceError.ts'
import type { BrowserFiles } from '../../runtime/ports.ts'
import { ports as statePorts } from '../../state/ports.ts'
import { withClient } from '../clients/withClient.ts'
import { pickBrowserFiles } from './pickBrowserFiles.ts'

/** Keeps files with the drafts of this browser until the draft is sent. Answers their paths, in order. */
export async function stageFilesAsDraftAssets(files: readonly File[]): Promise<string[]> {
  const drafts = requireDrafts()
  const assets = files.map((file) => drafts.stageAsset(file, file.name))
  try {
    await Promise.all(assets.map(({ saved }) => saved))
  } catch (error) {
    throw clientDraftPersistenceError(error)
  }
  return assets.map(({ path }) => path)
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

/** Stores a pasted image with a thread on its host, and answers where. */
export function saveClipboardImage(
  key: string,
  { threadId, extension, data }: { threadId: string; extension: string; data: Uint8Array<ArrayBuffer> },
): Promise<string> {
  const fileName = `clipboard-${crypto.randomUUID()}.${extension}`
  return withClient(key, (client) => client.uploadAttachment({ threadId, fileName, data }))
}

export function pickAndUploadFiles(key: string, threadId: string): Promise<string[]> {
  return withClient(key, async (client) => {
    const files = await pickBrowserFiles()
    return uploadFiles((upload) => client.uploadAttachment(upload), threadId, files)
  })
}

type Upload = (file: { threadId: string; fileName: string; data: Uint8Array }) => Promise<string>

/** One after the other: several large files at once would keep everything else waiting. */
export async function uploadFiles(
  upload: Upload,
  threadId: string,
  files: readonly File[],
): Promise<string[]> {
  const paths: string[] = []
  for (const file of files) {
    const data = new Uint8Array(await file.arrayBuffer())
    paths.push(await upload({ threadId, fileName: file.name, data }))
  }
  return paths
}
