/*
 * Shows a video from a message in a frame, with its name below if it has one. The surrounding
 * message context supplies the folders for resolving a local address and the callback for a
 * changed height. An address that doesn't count as playable gets a message instead of a player.
 */
import { projectLocationPath } from '../../../contracts/records/projects/location.ts'
import { t } from '../../../frame/text/t.ts'
import { isPlayableVideoUrl } from '../../../state/conversation/projection/videos.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { resolveLocalImageUrl } from '../localMediaUrls.ts'
import { VideoPlayer } from '../VideoPlayer.tsx'

/**
 * A video in a message. It consists of spans, because it is rendered inside paragraphs. Pass `src` as its
 * `key`, so that another video gets a new player.
 */
export function ChatVideoCard({ src, name, mimeType }: { src: string; name?: string; mimeType?: string }) {
  // Outside a message there is no context. The empty object then leaves the location and roots
  // undefined, and `src` is used as written if it can't be resolved.
  const context = useItemMarkdownContext() ?? {}
  const location = context.mediaLocation ?? context.projectLocation
  const roots = {
    projectRoot: location && projectLocationPath(location),
    extraRoots: context.markdownImageRoots,
  }
  return (
    <span className="content-surface my-1 block max-w-2xl overflow-hidden">
      {isPlayableVideoUrl(src, mimeType) ? (
        <VideoPlayer
          src={resolveLocalImageUrl(src, roots) ?? src}
          location={location}
          name={name}
          className="max-h-112 w-full bg-black"
          onLoadedMetadata={context.onContentHeightChange}
        />
      ) : (
        <span role="status" className="block p-3 text-sm text-muted">
          {t("The video couldn't be loaded.")}
        </span>
      )}
      {name && <span className="block truncate px-3 py-1.5 text-xs text-muted">{name}</span>}
    </span>
  )
}
