/*
 * Finds the videos that a finished tool call offers for playback. `toolItemVideos` looks for
 * resources in the result first, and turns to the locations of a read call only if there are none.
 * Both ways filter by `isPlayableVideoUrl` and end in `firstOfEach`, so a source appears once.
 */
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { mimeTypeForPath, pathBaseName } from '../../../runtime/values/fileTypes.ts'
import { firstText, trimmedText } from '../items/payload.ts'
import type { RuntimeItem } from '../items/types.ts'
import { isActivityItem } from './itemPlaces.ts'

export type ToolVideo = { src: string; name?: string; mimeType?: string }

export function isVideoSource(source: string, mimeType?: string): boolean {
  // Drops the query and fragment, so "a.mp4?t=5" is looked up as "a.mp4".
  const path = source.split(/[?#]/, 1)[0]!
  return Boolean(mimeType?.startsWith('video/') || mimeTypeForPath(path)?.startsWith('video/'))
}

const playableAddress = /^(?:https?:\/\/|file:\/\/|quorvane-local:\/\/local\/)/i
/**
 * A drive letter also matches `scheme`: "C:" in "C:\a.mp4" looks like one. This pattern keeps such
 * paths playable.
 */
const drivePath = /^[a-z]:[/\\]/i
const scheme = /^[a-z][a-z0-9+.-]*:/i

/** Whether the player may open the source. Plain paths are allowed, but only some URL schemes. */
export function isPlayableVideoUrl(source: string, mimeType?: string): boolean {
  // A line break inside a scheme would keep `scheme` from matching, although URL parsers remove
  // it.
  if (source === '' || /[\0-\x1f]/.test(source)) return false
  const hasForeignScheme = scheme.test(source) && !drivePath.test(source) && !playableAddress.test(source)
  return !hasForeignScheme && isVideoSource(source, mimeType)
}

/** Returns the videos that a finished call has returned or read. */
export function toolItemVideos(item: RuntimeItem): ToolVideo[] {
  const { payload } = item
  const kind = trimmedText(payload.kind)?.toLowerCase()
  const hasResult = item.state === 'completed' && payload.status === 'success'
  if (!isActivityItem(item) || !hasResult || kind === 'search') return []
  const resources = resourceVideos(payload.result)
  // Locations count only for reads, so a video that another kind of call merely touched isn't
  // listed.
  if (resources.length > 0 || item.type !== 'tool_call' || kind !== 'read') return resources
  return readVideos(payload)
}

/**
 * Accepts a bare list or a record with `content`. A `resource` entry wraps its resource, while a
 * `resource_link` is one itself.
 */
function resourceVideos(result: unknown): ToolVideo[] {
  if (isRecord(result) && result.isError === true) return []
  const entries = isRecord(result) ? result.content : result
  if (!Array.isArray(entries)) return []
  const videos = entries.flatMap((entry): ToolVideo[] => {
    if (!isRecord(entry)) return []
    const resource =
      entry.type === 'resource' ? entry.resource : entry.type === 'resource_link' ? entry : null
    if (!isRecord(resource) || typeof resource.uri !== 'string') return []
    const name = firstText(resource, 'name')
    const mimeType = firstText(resource, 'mimeType')
    return isPlayableVideoUrl(resource.uri, mimeType)
      ? [{ src: resource.uri, ...(name && { name }), ...(mimeType && { mimeType }) }]
      : []
  })
  return firstOfEach(videos)
}

function readVideos({ locations }: RuntimePayload): ToolVideo[] {
  if (!Array.isArray(locations)) return []
  const paths = locations.flatMap((location) =>
    isRecord(location) ? (trimmedText(location.path) ?? []) : [],
  )
  // Locations are checked without a MIME type, so the path's extension alone decides.
  const videos = paths
    .filter((path) => isPlayableVideoUrl(path))
    .map((path) => {
      const mimeType = mimeTypeForPath(path)
      return { src: path, name: pathBaseName(path), ...(mimeType && { mimeType }) }
    })
  return firstOfEach(videos)
}

function firstOfEach(videos: ToolVideo[]): ToolVideo[] {
  // Keeps the first entry for each source, along with its name and type.
  return videos.filter(({ src }, index) => videos.findIndex((video) => video.src === src) === index)
}
