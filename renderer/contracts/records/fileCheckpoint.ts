import * as z from 'zod'
import { nonEmpty, text } from '../kit.ts'

/** The state of a project's files at one message of a thread, kept as a commit outside the branches. */
export const FileCheckpointSchema = z.object({
  checkpointItemId: nonEmpty,
  commit: nonEmpty,
  createdAt: text.optional(),
})
export type FileCheckpoint = z.infer<typeof FileCheckpointSchema>

/** The checkpoint at the end of a turn, with the one that the turn started from. */
export const FileCheckpointTurnSchema = FileCheckpointSchema.extend({
  baseCheckpointItemId: nonEmpty.optional(),
})
export type FileCheckpointTurn = z.infer<typeof FileCheckpointTurnSchema>
