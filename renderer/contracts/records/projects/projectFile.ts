import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

/**
 * A file as the host returns it to an editor. Only the status `ready` comes with text. Any other (`missing`,
 * `binary`, `too_large`, `unsupported`, or one that this client doesn't know) is the reason why there is
 * none.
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

/** The path in the form that the editor opens: relative to the project, or absolute for files outside it. */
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
