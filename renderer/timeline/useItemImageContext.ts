/*
 * Builds the options that tell Markdown how to turn image references into addresses that can be
 * loaded. The hook gets the source for the thread's host and memoizes the result of
 * `itemImageContext`, which can also be called without React. What happens to a local image
 * depends on the kind of source: its address is either kept, or decoded to a path that the source
 * turns into an address.
 */
import { useMemo } from 'react'
import { projectLocationPath, type ProjectLocation } from '../contracts/records/projects/location.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import { resolveRemoteBridgeLocalImagePath } from '../remote/browserClient/boundHost.ts'
import { decodeFileUrlPath } from '../runtime/values/fileUrls.ts'
import type { ItemImageContext } from './ItemMarkdownContext.ts'
import { useHostImageSource, type HostImageSource } from './media/useHostImageSource.ts'

export function useItemImageContext(
  thread: Thread | undefined,
  location: ProjectLocation | undefined,
): ItemImageContext {
  const source = useHostImageSource(thread)
  // Only the presence of the thread is a dependency, so a new thread object alone doesn't create a
  // new context.
  const hasThread = thread !== undefined
  return useMemo(() => (hasThread ? itemImageContext(source, location) : {}), [hasThread, source, location])
}

export function itemImageContext(
  source: HostImageSource,
  location: ProjectLocation | undefined,
): ItemImageContext {
  return {
    markdownImageRoot: location && projectLocationPath(location),
    remoteImageRefUrl: source.refUrl,
    remoteImageReadiness: source.readiness,
    ...localImageUrlOptions(source, location),
  }
}

/**
 * A desktop window can load the local files of its own machine directly by their `quorvane-local:` address.
 * Files of other machines are requested from their host.
 */
function localImageUrlOptions(
  source: HostImageSource,
  location: ProjectLocation | undefined,
): ItemImageContext {
  const { kind, readiness } = source
  if (kind === 'managed') return { remoteLocalImageUrl: (url) => url }
  function pathForUrl(url: string): string | undefined {
    try {
      if (kind === 'bridge') return resolveRemoteBridgeLocalImagePath(url)
      // Without a location, the URL is decoded as a Linux path.
      return decodeFileUrlPath(url, location?.kind === 'windows' ? 'win32' : 'linux')
    } catch {
      // A URL that can't be decoded has no path, and `remoteLocalImageUrl` then returns an empty
      // string instead of throwing while rendering.
      return undefined
    }
  }
  return {
    remoteLocalImageUrl(url) {
      const path = pathForUrl(url)
      return path ? source.localImageUrl(path) : ''
    },
    markdownLocalImageReadiness: readiness && { readiness, pathForUrl },
  }
}
