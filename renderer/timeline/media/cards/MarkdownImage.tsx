/*
 * Decides how an image in a text is loaded, then leaves showing it to the card. A local image with
 * a known path becomes a resource of the host, another local one gets a resolved address, and the
 * rest keep theirs.
 */
import { useMemo } from 'react'
import { resolveLocalContentUrl } from '../../../state/drafts/attachmentPreviews.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { createImageResource } from '../imageResource.ts'
import { isLocalContentUrl } from '../localMediaUrls.ts'
import { MarkdownImageCard } from './MarkdownImageCard.tsx'

/** An image that a text refers to by its address. */
export function MarkdownImage({
  src,
  ...image
}: {
  src: string
  alt?: string
  width?: number
  height?: number
}) {
  const { markdownLocalImageReadiness: host, remoteLocalImageUrl = resolveLocalContentUrl } =
    useItemMarkdownContext() ?? {}
  const isLocal = isLocalContentUrl(src)
  // Memoized so that rendering again with the same host and address keeps the same resource
  // instead of creating a new one.
  const resource = useMemo(() => {
    const path = isLocal && host?.pathForUrl(src)
    return host && path ? createImageResource(host.readiness, path) : undefined
  }, [isLocal, host, src])
  const address = resource ? '' : isLocal ? remoteLocalImageUrl(src) : src
  return <MarkdownImageCard image={{ ...image, src: address, resource }} />
}
