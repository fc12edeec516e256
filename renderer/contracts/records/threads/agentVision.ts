import * as z from 'zod'
import { text } from '../../kit.ts'

/** The last action, and its screenshot, of an agent that controls the computer or the embedded browser. */
export const AgentVisionSnapshotSchema = z.looseObject({
  /** What the screenshot shows: the whole `computer`, or the embedded browser for any other value. */
  source: text,
  toolName: text,
  /** `running` or `error`. Any other value means that the action is over. */
  status: text,
  /** The screenshot, as an image URL. Absent unless the client asked for a preview. */
  image: text.optional(),
  /** 1 if the host can also send an agent's screenshots and actions over its event socket. */
  streamVersion: z.number().optional(),
})
export type AgentVisionSnapshot = z.infer<typeof AgentVisionSnapshotSchema>

/**
 * An agent's last action and screenshot. Undefined if there is none, for which the host sends an empty
 * record.
 */
export const AgentVisionAnswerSchema = z.union([
  AgentVisionSnapshotSchema,
  z.strictObject({}).transform(() => undefined),
])
