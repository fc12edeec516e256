import * as z from 'zod'
import { text } from '../../kit.ts'

/** What an agent that drives a computer or the embedded browser looked at last. */
export const AgentVisionSnapshotSchema = z.looseObject({
  /** `computer`, or the embedded browser for any other value. */
  source: text,
  toolName: text,
  /** `running`, `error`, or any other value once the action is over. */
  status: text,
  /** An address usable as an image source; absent when no preview was asked for. */
  image: text.optional(),
  /** 1 when the host can also stream the record over its event socket. */
  streamVersion: z.number().optional(),
})
export type AgentVisionSnapshot = z.infer<typeof AgentVisionSnapshotSchema>

/** An empty record while there is nothing to see. */
export const AgentVisionAnswerSchema = z.union([
  AgentVisionSnapshotSchema,
  z.strictObject({}).transform(() => undefined),
])
