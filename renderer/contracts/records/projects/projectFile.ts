import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

/**
 * A file as its host hands it to an editor. `ready` comes with text; any other status (`missing`, `binary`,
 * `too_large`, `unsupported`, or one that this client doesn't know) says why there is none.
 */
export const ProjectFileSchema = lazy(() =>
  z.object({
    path: text,
    status: nonEmpty,
    modifiedAtMs: z.number(),
    content: text.optional(),
    lineEnding: z.enum(['lf', 'crlf']).optional(),
    hasBom: flag.optional(),
    contentBase64: text.optional(),
    sizeBytes: count.optional(),
  }),
)
export type ProjectFile = z.infer<typeof ProjectFileSchema>

/** Paths are relative to the project, with "/" on every platform. */
export const ProjectTreeEntrySchema = lazy(() =>
  z.object({
    name: nonEmpty,
    path: nonEmpty,
    type: z.enum(['file', 'directory']),
    hasChildren: flag.optional(),
  }),
)
export type ProjectTreeEntry = z.infer<typeof ProjectTreeEntrySchema>

/** The path as the editor opens it: relative, or whole for what lies outside the project. */
export const FoundPathSchema = lazy(() => z.object({ path: text, type: z.enum(['file', 'directory']) }))
export type FoundPath = z.infer<typeof FoundPathSchema>

export const HostDirectoryListingSchema = lazy(() =>
  z.object({
    path: nonEmpty,
    parentPath: nonEmpty.optional(),
    homePath: nonEmpty,
    entries: z.array(z.object({ name: nonEmpty, path: nonEmpty, type: z.enum(['file', 'directory']) })),
    truncated: flag,
  }),
)
export type HostDirectoryListing = z.infer<typeof HostDirectoryListingSchema>
