import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { isImageFile, mimeTypeForPath, pathBaseName } from '../../runtime/values/fileTypes.ts'
import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { ports } from '../ports.ts'
import {
  type ClientDraftAsset,
  type ClientDraftDatabase,
  isClientDraftAssetPath,
} from './clientDraftDatabase.ts'
import type { DraftAttachment, DraftContent } from './draftContent.ts'

/** Returns the browser's database for drafts. Throws if the browser has none. */
export function requireClientDrafts(): ClientDraftDatabase {
  if (!ports.clientDrafts) throw new Error('Client draft storage is unavailable.')
  return ports.clientDrafts
}

export function draftAttachmentsFromPaths(paths: readonly string[]): DraftAttachment[] {
  return paths.map((path) => {
    const name = attachmentName(path)
    const mimeType = mimeTypeForPath(name)
    return {
      id: crypto.randomUUID(),
      path,
      name,
      isImage: isImageFile(name, mimeType),
      ...(mimeType && { mimeType }),
    }
  })
}

export function attachmentSegments(attachments: readonly DraftAttachment[]): PromptSegment[] {
  return attachments
    .filter(({ uploading }) => !uploading)
    .map(({ path, mimeType }) => ({ kind: 'attachment', path, ...(mimeType && { mimeType }) }))
}

/** Records on which machine a draft's files are, because they stay there when the draft moves. */
export function withAttachmentSources(
  content: DraftContent,
  { remoteServerId }: { remoteServerId?: string | undefined },
): DraftContent {
  const source = remoteServerId ? { remoteServerId } : {}
  const attachments = content.attachments.map((attachment) =>
    attachment.source || isClientDraftAssetPath(attachment.path) ? attachment : { ...attachment, source },
  )
  return { ...content, attachments }
}

/** Returns a name such as "Image 2.png", with the lowest number that no other picture has. */
export function nameClipboardImage(attachments: readonly DraftAttachment[], mimeType: string): string {
  const subtype = mimeType.split('/')[1]
  const extension = subtype === 'svg+xml' ? 'svg' : subtype || 'png'
  const taken = new Set(
    attachments.flatMap(({ isImage, name }) => (isImage && /^Image (\d+)\./.exec(name)?.[1]) || []),
  )
  let number = 1
  while (taken.has(String(number))) number += 1
  return `Image ${number}.${extension}`
}

/** Whether this window can copy files that the user picked on this machine. */
export function canReadPickedFiles(): boolean {
  return typeof readBridge()?.readClientDraftFile === 'function'
}

export async function readPickedFile(path: string, mimeType = 'application/octet-stream'): Promise<Blob> {
  const bytes = await callHost('readClientDraftFile', { url: localFileUrl(path) })
  return new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mimeType })
}

/**
 * Reads an attachment's copy. If the copy is missing and the original file is on this machine, copies it
 * again.
 */
export async function loadDraftAttachmentBlob(
  attachment: Pick<DraftAttachment, 'path' | 'name' | 'mimeType' | 'source'>,
): Promise<ClientDraftAsset> {
  const { path, name, mimeType, source } = attachment
  const database = requireClientDrafts()
  try {
    return await database.readAsset(path)
  } catch (error) {
    const originalPath = source?.path
    if (!originalPath || source.remoteServerId || !canReadPickedFiles()) throw error
    await database.stageAsset(() => readPickedFile(originalPath, mimeType), name, path).saved
    return database.readAsset(path)
  }
}

/**
 * Whether the file couldn't be copied because it is a folder or too large. An agent on the same machine reads
 * it in place.
 */
export function isUncopiable(error: unknown): boolean {
  const { code } = error as { code?: unknown }
  return code === 'invalid_path' || code === 'file_too_large'
}

/**
 * Returns the file name of an attachment. The path of a copy in the client draft database contains it
 * URL-encoded.
 */
export const attachmentName = (path: string): string =>
  isClientDraftAssetPath(path) ? decodeName(pathBaseName(path)) : pathBaseName(path)

function decodeName(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}
