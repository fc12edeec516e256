/*
 * Builds an image's request path; encoding `path` as JSON keeps numeric indexes distinct from
 * string keys.
 */
import { apiPath, withQuery } from '../client/apiPath.ts'

/** Identifies an image on its host. */
export type ImageRef = { threadId: string; itemId: string; path: readonly (string | number)[] }

export function toolImageRefPath({ threadId, itemId, path }: ImageRef): string {
  return withQuery(apiPath`/api/threads/${threadId}/items/${itemId}/image`, { path: JSON.stringify(path) })
}
