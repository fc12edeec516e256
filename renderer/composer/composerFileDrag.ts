import * as z from 'zod'
import { lazy, nonEmpty } from '../contracts/kit.ts'

/** A row dragged from a list of files carries `{ path, type }` as JSON under this type. */
export const COMPOSER_FILE_DRAG_TYPE = 'application/quorvane-composer-file'

const DraggedFileSchema = lazy(() => z.object({ type: z.literal('file'), path: nonEmpty }))

/** None for a folder, and for whatever else claims the type. */
export function draggedFilePath(data: DataTransfer): string | undefined {
  try {
    return DraggedFileSchema.parse(JSON.parse(data.getData(COMPOSER_FILE_DRAG_TYPE))).path
  } catch {
    return undefined
  }
}
