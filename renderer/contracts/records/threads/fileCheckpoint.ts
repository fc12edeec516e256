import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'

/** A snapshot of a project's files at one message of a thread. `commit` is the id of its git tree. */
export const FileCheckpointSchema = lazy(() =>
  z.object({
    checkpointItemId: nonEmpty,
    commit: nonEmpty,
    createdAt: text.optional(),
  }),
)
export type FileCheckpoint = z.infer<typeof FileCheckpointSchema>

/** The checkpoint at the end of a turn, and the id of the one from which the turn started. */
export const FileCheckpointTurnSchema = lazy(() =>
  FileCheckpointSchema.extend({
    baseCheckpointItemId: nonEmpty.optional(),
  }),
)
export type FileCheckpointTurn = z.infer<typeof FileCheckpointTurnSchema>
