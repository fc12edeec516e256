import * as z from 'zod'
import { lazy, nonEmpty } from '../contracts/kit.ts'
import {
  type ProjectLocation,
  ProjectLocationSchema,
  projectLocationsEqual,
} from '../contracts/records/projects/location.ts'
import type { DraftAttachment } from '../state/drafts/draftContent.ts'
import { joinLocationPath } from '../state/files/editorPaths.ts'

/**
 * The data type of a row that is dragged from a file list: JSON with `path`, `type` and the folder that the
 * path is relative to.
 */
export const COMPOSER_FILE_DRAG_TYPE = 'application/quorvane-composer-file'

/** A folder on this window's own host, or on the paired host `remoteServerId`. */
export type FileRoot = { projectLocation: ProjectLocation; remoteServerId?: string | undefined }

const DraggedFileSchema = lazy(() =>
  z.object({
    type: z.literal('file'),
    path: nonEmpty,
    root: z
      .object({ projectLocation: ProjectLocationSchema, remoteServerId: z.string().optional() })
      .optional(),
  }),
)

export function composerFileDrag(
  { path, type }: { path: string; type: string },
  { projectLocation, remoteServerId }: FileRoot,
): string {
  return JSON.stringify({ path, type, root: { projectLocation, remoteServerId } })
}

/**
 * Returns the dragged file, or undefined for a folder or invalid data. If the file is in `draftRoot`, its
 * path stays relative, because the agent may work in a copy of that folder. Otherwise, the path becomes
 * absolute, because the agent's folder may contain another file with the same relative path.
 */
export function draggedFile(
  data: DataTransfer,
  draftRoot?: FileRoot,
): Pick<DraftAttachment, 'path' | 'source'> | undefined {
  try {
    const { path, root } = DraggedFileSchema.parse(JSON.parse(data.getData(COMPOSER_FILE_DRAG_TYPE)))
    if (!root || (draftRoot && isSameRoot(root, draftRoot))) return { path }
    const { projectLocation, remoteServerId } = root
    return {
      path: joinLocationPath(asHostReads(projectLocation), path),
      source: remoteServerId ? { remoteServerId } : {},
    }
  } catch {
    return undefined
  }
}

const isSameRoot = (a: FileRoot, b: FileRoot) =>
  a.remoteServerId === b.remoteServerId && projectLocationsEqual(a.projectLocation, b.projectLocation)

const asHostReads = (location: ProjectLocation): ProjectLocation =>
  location.kind === 'wsl' ? { kind: 'windows', path: location.uncPath } : location
