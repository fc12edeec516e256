import { getProviderTranscriptHooks, homeDirOf } from '../../../agents/transcript/providerTranscriptHooks.ts'
import { projectLocationPath, type ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { AppState } from '../../../state/app/types.ts'
import { makeFilesRootContext } from '../../../state/files/filesRoot.ts'
import { threadsById, useThread } from '../../../state/selectors/records.ts'
import {
  isSameSeen,
  seenItems,
  type SeenItems,
} from '../../../state/conversation/projection/firstChangedIndex.ts'
import { selectUserAttachmentImagePaths } from '../../../state/conversation/projection/userAttachmentPaths.ts'
import { itemImageContext } from '../../useItemImageContext.ts'
import { mediaKeyOf, openImageLightbox, type LightboxItem } from '../lightbox/lightboxStore.ts'
import { resolveHostImageSource, useHostImageSource, type HostImageSource } from '../useHostImageSource.ts'
import { collectThreadMedia, type MediaOptions, type ThreadMedia } from './collectThreadMedia.ts'
import type { VideoReference } from './videoReferences.ts'

type ThreadId = string | null | undefined

/**
 * Returns a thread's images. To show one that has a `resource`, use `useImageVariantUrl` or a
 * `MarkdownImageCard`.
 */
export const useThreadImages = (threadId: ThreadId) => useThreadMedia(threadId, ({ images }) => images)
export const useThreadVideos = (threadId: ThreadId) => useThreadMedia(threadId, ({ videos }) => videos)
export const useThreadMediaCount = (threadId: ThreadId) =>
  useThreadMedia(threadId, ({ images, videos }) => images.length + videos.length)

function useThreadMedia<Picked>(threadId: ThreadId, pick: (media: ThreadMedia) => Picked): Picked {
  const source = useHostImageSource(useThread(threadId))
  return useAppStore((state) => pick(threadId ? selectThreadMedia(state, threadId, source) : NONE))
}

export const threadImagesSnapshot = (threadId: string): readonly LightboxItem[] =>
  threadMediaIn(useAppStore.getState(), threadId).images

export const hasThreadMedia = (state: AppState, threadId: string): boolean =>
  Object.values(threadMediaIn(state, threadId)).some((media) => media.length > 0)

function threadMediaIn(state: AppState, threadId: string): ThreadMedia {
  const thread = threadsById(state.threads).get(threadId)
  return thread ? selectThreadMedia(state, threadId, resolveHostImageSource(thread)) : NONE
}

/**
 * Opens an image in the lightbox, together with the other images of its thread. An image that isn't among
 * them is opened by `openElsewhere`, which by default opens it alone.
 */
export function openImageInThread(
  image: LightboxItem,
  threadId: ThreadId,
  openElsewhere = () => openImageLightbox([image]),
): void {
  const images = threadId ? threadImagesSnapshot(threadId) : []
  const index = images.findIndex((other) => mediaKeyOf(other) === mediaKeyOf(image))
  if (index < 0) openElsewhere()
  else
    openImageLightbox(images.with(index, { ...images[index], ...image }), index, { liveThreadId: threadId })
}

export function threadVideosAsLightboxItems(
  videos: readonly VideoReference[],
  threadId: string,
): LightboxItem[] {
  const mediaLocation = mediaLocationOf(useAppStore.getState(), threadId)
  return videos.map(({ src, name, mimeType, filePath }) => ({
    kind: 'video',
    src,
    alt: name,
    fileName: name,
    mime: mimeType,
    videoPath: filePath,
    mediaLocation,
  }))
}

const NONE: ThreadMedia = { images: [], videos: [] }
const MAX_CACHED_THREADS = 16

type Cached = { seen: SeenItems; stamp: unknown[]; options: MediaOptions; media: ThreadMedia }
const cache = new Map<string, Cached>()

function selectThreadMedia(state: AppState, threadId: string, source: HostImageSource): ThreadMedia {
  const thread = threadsById(state.threads).get(threadId)
  const itemsById = state.runtimeItemsByIdByThread[threadId]
  if (!thread || !itemsById) {
    cache.delete(threadId)
    return NONE
  }
  const location = mediaLocationOf(state, threadId)
  const projectRoot = location && projectLocationPath(location)
  const sessionId = thread.sessionRef?.providerSessionId
  const stamp = [source.kind, source.readiness, source.custody, projectRoot, thread.agentKind, sessionId]
  const seen = seenItems(state, threadId)
  const last = cache.get(threadId)
  const cached = last?.stamp.every((value, index) => value === stamp[index]) ? last : undefined
  if (cached && isSameSeen(cached.seen, seen)) return cached.media

  const hooks = getProviderTranscriptHooks(thread.agentKind)
  const options = cached?.options ?? {
    ...itemImageContext(source, location),
    projectRoot,
    extraRoots:
      location &&
      hooks?.resolveMarkdownImageRoots?.({
        projectLocation: location,
        sessionId,
        homeDir: homeDirOf(thread),
      }),
    format: hooks?.formatTranscriptMarkdown,
  }
  const items = seen.ids.flatMap((id) => itemsById[id] ?? [])
  const { images, videos } = collectThreadMedia(
    items,
    options,
    selectUserAttachmentImagePaths(state, threadId),
  )
  const media = {
    images: keepIfSame(last?.media.images, images),
    videos: keepIfSame(last?.media.videos, videos),
  }
  cache.delete(threadId)
  cache.set(threadId, { seen, stamp, options, media })
  if (cache.size > MAX_CACHED_THREADS) cache.delete(cache.keys().next().value!)
  return media
}

function keepIfSame<Entry>(before: readonly Entry[] | undefined, now: readonly Entry[]): readonly Entry[] {
  return before?.length === now.length && before.every((entry, index) => entry === now[index]) ? before : now
}

function mediaLocationOf(state: AppState, threadId: string): ProjectLocation | undefined {
  const thread = threadsById(state.threads).get(threadId)
  const project = thread && state.projects.find(({ id }) => id === thread.projectId)
  if (!project) return undefined
  const location = makeFilesRootContext(project, thread.worktreePath).projectLocation
  return thread.remoteServerId ? { remoteServerId: thread.remoteServerId, ...location } : location
}
