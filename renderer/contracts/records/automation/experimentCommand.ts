import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { ExperimentRecordSchema } from './experiment.ts'
import { PresentationModeSchema, ThreadConfigSchema } from '../threads/threadConfig.ts'

/** Increases with every command. The host rejects a change that is based on an older revision. */
const revision = lazy(() => z.union([text, z.number()]))

/** The experiments of a host. Clients have a copy, and send commands to change them. */
export const ExperimentStateSchema = lazy(() =>
  z.looseObject({ revision, experiments: z.record(nonEmpty, ExperimentRecordSchema) }),
)
export type ExperimentState = z.infer<typeof ExperimentStateSchema>

export const ExperimentCommandSchema = lazy(() => {
  const command = { experimentId: nonEmpty }
  return z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('create'),
      ...command,
      record: ExperimentRecordSchema,
      threads: z.array(
        z.object({
          threadId: nonEmpty,
          projectId: nonEmpty,
          title: text,
          agentKind: nonEmpty,
          agentInstanceId: nonEmpty.optional(),
          config: ThreadConfigSchema,
          presentationMode: PresentationModeSchema.optional(),
          worktreeBranch: nonEmpty,
        }),
      ),
    }),
    z.object({
      kind: z.literal('replace'),
      ...command,
      revision,
      record: ExperimentRecordSchema,
      /**
       * Changes to the threads of the experiment's agents that the host must save together with the new
       * record.
       */
      rows: z
        .array(
          z.object({
            threadId: nonEmpty,
            worktree: z.object({ path: nonEmpty, branch: nonEmpty }).nullish(),
            fail: z.literal(true).optional(),
            retire: z.literal('done').optional(),
            groupName: text.optional(),
          }),
        )
        .optional(),
    }),
    z.object({
      kind: z.literal('remove'),
      ...command,
      revision,
      /**
       * What happens to the threads of the experiment's agents. `release` turns them into ordinary threads.
       */
      candidateDisposition: z.enum(['delete', 'release']),
    }),
  ])
})
export type ExperimentCommand = z.infer<typeof ExperimentCommandSchema>

export const ExperimentCommandResultSchema = lazy(() => z.looseObject({ revision }))
export type ExperimentCommandResult = z.infer<typeof ExperimentCommandResultSchema>
