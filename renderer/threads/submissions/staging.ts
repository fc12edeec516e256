import type { Project } from '../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import {
  hostAdapterFor,
  hostAdapterForConnection,
  isSameHostConnection,
} from '../../remote/adapters/hostAdapterFor.ts'
import type { HostAdapter } from '../../remote/adapters/types.ts'
import { getRemoteBridgeClient, getRemoteBridgeImageReadiness } from '../../remote/browserClient/boundHost.ts'
import { imageReadinessFor } from '../../remote/clients/hostImages.ts'
import { isAbsolutePath } from '../../frame/util/paths.ts'
import { callHost } from '../../runtime/bridge.ts'
import type { AttachmentUpload } from '../../runtime/client/files.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import { connectedHost } from '../../runtime/connections/connectedHost.ts'
import { mimeTypeForPath, pathBaseName } from '../../runtime/values/fileTypes.ts'
import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { parseRemoteEntityId, remoteOwnerOf } from '../../runtime/values/remoteIds.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import {
  canReadPickedFiles,
  isUncopiable,
  loadDraftAttachmentBlob,
  readPickedFile,
} from '../../state/drafts/draftAttachments.ts'
import {
  type DraftAttachment,
  type DraftContent,
  listDraftAssetPaths,
} from '../../state/drafts/draftContent.ts'
import { getThread } from '../../state/selectors/records.ts'
import { readClientDraftAsset, stageClientDraftAsset } from './assets.ts'
import { failToPersist, targetChangedError } from './errors.ts'
import { photoForAgent } from './photoForAgent.ts'
import { withShownProgress } from './uploadShares.ts'

/*
 * Uploads the files that a prompt mentions to the host that receives the prompt, because an agent can only
 * read files there.
 */

export type SubmissionTarget = Project | Thread

type AttachmentSegment = Extract<PromptSegment, { kind: 'attachment' }>
type Upload = (
  fileName: string,
  data: Uint8Array,
  onProgress?: AttachmentUpload['onProgress'],
) => Promise<string>

const FETCH_LIMIT_MS = 60_000

/** Returns a function that checks whether the thread or project still belongs to the same host. */
export function watchTarget(target: SubmissionTarget): () => boolean {
  const adapter = hostAdapterFor(target)
  if (adapter?.connectionKey) {
    // Phones may lose their connection while a photo is uploading. The upload may continue after a reconnect,
    // because it is still the same host unless the user has paired another one.
    const host = connectedHost(adapter.connectionKey)
    return () => host.phase.name !== 'gone'
  }
  const bound = getRemoteBridgeClient()
  if (adapter) return () => adapter.isCurrent()
  return () => !target.remoteServerId && !hostAdapterFor(target) && getRemoteBridgeClient() === bound
}

/**
 * Copies files that are on another machine than the host that receives the prompt into this browser, so that
 * they can be sent there. Throws if the file is neither on this machine nor an image, because other hosts only
 * hand out images. All other attachments keep their path.
 */
export function resolveDraftAttachmentsForTarget(
  { attachments }: DraftContent,
  target: SubmissionTarget,
): Promise<AttachmentSegment[]> {
  return Promise.all(
    attachments.map(async (attachment) => ({
      kind: 'attachment' as const,
      path: await resolvePath(attachment, target),
      ...(attachment.mimeType && { mimeType: attachment.mimeType }),
    })),
  )
}

async function resolvePath(attachment: DraftAttachment, target: SubmissionTarget): Promise<string> {
  const { path, source, name } = attachment
  if (isClientDraftAssetPath(path)) {
    const original = source?.remoteServerId || target.remoteServerId ? undefined : source?.path
    return loadDraftAttachmentBlob(attachment).then(
      () => path,
      (error: unknown) => (isUncopiable(error) && original) || failToPersist(error),
    )
  }
  if (!source || (!source.remoteServerId && !target.remoteServerId)) return path
  const holder = hostAdapterForConnection(source.remoteServerId)
  if (source.remoteServerId && !holder) throw targetChangedError()
  if (holder && isSameHostConnection(holder, hostAdapterFor(target))) return path
  const original = source.path ?? path
  const isHere = !source.remoteServerId && canReadPickedFiles() && isAbsolutePath(original)
  if (!isHere && !attachment.isImage) throw new Error(t('Only images can be attached from another machine.'))

  const type = attachment.mimeType ?? mimeTypeForPath(name)
  const file = isHere
    ? await readPickedFile(original, type)
    : new Blob([(await fetchImage(original, holder)) as Uint8Array<ArrayBuffer>], {
        type: type ?? 'image/png',
      })
  const copy = stageClientDraftAsset(file, name || pathBaseName(path))
  await copy.saved.catch(failToPersist)
  return copy.path
}

async function fetchImage(path: string, holder: HostAdapter | undefined): Promise<Uint8Array> {
  const request = `/api/files/image?${new URLSearchParams({ path })}`
  const fetchFrom = async (client: RemoteHostClient) =>
    (await client.fetchTicketedImageBytes(request, AbortSignal.timeout(FETCH_LIMIT_MS))).bytes
  if (holder) return holder.withClient(fetchFrom)
  const bound = getRemoteBridgeClient()
  return bound ? fetchFrom(bound) : callHost('readLocalImageFile', { url: localFileUrl(path) })
}

/**
 * Uploads the files that are stored in this browser, under `threadId`. Returns the segments
 * with the host's paths.
 */
export async function stageSubmissionAttachments(
  target: SubmissionTarget,
  segments: readonly PromptSegment[],
  threadId: string,
  isTargetCurrent = () => true,
): Promise<PromptSegment[]> {
  const isStillReached = watchTarget(target)
  function guard() {
    if (!isTargetCurrent() || !isStillReached()) throw targetChangedError()
  }
  guard()
  const upload: Upload = async (fileName, data, onProgress) => {
    guard()
    const path = await uploadTo(target, { threadId, fileName, data, onProgress }, guard)
    guard()
    return path
  }

  const uploaded = new Map<string, { path: string; mimeType: string }>()
  for (const path of listDraftAssetPaths({ segments: [...segments], attachments: [] })) {
    const { name, blob, mimeType } = await readClientDraftAsset(path).catch(failToPersist)
    const bytes = new Uint8Array(await (await photoForAgent(blob)).arrayBuffer())
    const hostPath = await withShownProgress(path, (onProgress) => upload(name, bytes, onProgress))
    uploaded.set(path, { path: hostPath, mimeType })
    // Cache images that every browser can show, because the sent message displays them. Otherwise, the host
    // would have to send thumbnails of them back over the same slow connection.
    if (!SHOWN_EVERYWHERE.test(mimeType)) continue
    for (const size of ['card', undefined])
      await imagesFor(target)?.admitPath(hostPath, { bytes, contentType: mimeType }, size)
  }
  const onHost = segments.map((segment) =>
    segment.kind === 'attachment' ? { ...segment, ...uploaded.get(segment.path) } : segment,
  )
  return addReferencedThreadFiles(target, onHost, upload)
}

const SHOWN_EVERYWHERE = /^image\/(?:jpeg|png|gif|webp)$/

function imagesFor(target: SubmissionTarget): ImageReadiness | undefined {
  const key = hostAdapterFor(target)?.connectionKey
  return key ? imageReadinessFor(key) : getRemoteBridgeImageReadiness()
}

function uploadTo(target: SubmissionTarget, file: AttachmentUpload, guard: () => void): Promise<string> {
  const through = (client: RemoteHostClient) => {
    guard()
    return client.uploadAttachment(file)
  }
  const adapter = hostAdapterFor(target)
  if (adapter) return adapter.withClient(through)
  const bound = getRemoteBridgeClient()
  if (bound) return through(bound)
  const extension = /\.([a-z\d]{1,16})$/.exec(file.fileName.toLowerCase())?.[1] ?? 'bin'
  return callHost('saveClipboardImage', { threadId: file.threadId, extension, data: file.data })
}

/** Attaches mentioned threads of other machines as files, because the agent can't read them there. */
export async function addReferencedThreadFiles(
  target: SubmissionTarget,
  segments: readonly PromptSegment[],
  upload: Upload,
): Promise<PromptSegment[]> {
  const machine =
    target.remoteServerId ??
    ('agentKind' in target ? undefined : target.location.remoteServerId) ??
    parseRemoteEntityId(target.id, 'thread')?.desktopId
  const files = new Map<string, PromptSegment>()
  for (const mention of segments) {
    if (mention.kind !== 'thread' || files.has(mention.threadId)) continue
    const thread = getThread(mention.threadId)
    const owner = remoteOwnerOf(thread) ?? parseRemoteEntityId(mention.threadId, 'thread')
    if (owner?.desktopId === machine) continue
    const { buildReferencedThreadFile } = await import('./buildReferencedThreadFile.ts')
    const { fileName, markdown } = await buildReferencedThreadFile(mention, owner)
    const path = await upload(fileName, new TextEncoder().encode(markdown))
    files.set(mention.threadId, { kind: 'attachment', path, mimeType: 'text/markdown' })
  }
  return [...files.values(), ...segments]
}
