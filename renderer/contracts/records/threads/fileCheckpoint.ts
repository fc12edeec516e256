import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'

/** The state of a project's files at one message of a thread, kept as a commit outside the branches. */
export const FileCheckpointSchema = lazy(() =>
  z.object({
    checkpointItemId: nonEmpty,
    commit: nonEmpty,
    createdAt: text.optional(),
  }),
)
export type FileCheckpoint = z.infer<typeof FileCheckpointSchema>

/** The checkpoint at the end of a turn, with the one that the turn started from. */
export const FileCheckpointTurnSchema = lazy(() =>
  FileCheckpointSchema.extend({
    baseCheckpointItemId: nonEmpty.optional(),
  }),
)
export type FileCheckpointTurn = z.infer<typeof FileCheckpointTurnSchema>
