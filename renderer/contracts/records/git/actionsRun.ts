import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

/*
 * CI workflows and their runs. Statuses and conclusions must be compared without regard to case. The
 * conclusion is empty until a run, job or step has finished.
 */

const id = lazy(() => z.int().positive())

export const ActionsWorkflowSchema = lazy(() => z.object({ id, name: text, path: text, state: text }))
export type ActionsWorkflow = z.infer<typeof ActionsWorkflowSchema>

const outcome = { status: text, conclusion: text }

export const ActionsJobSchema = lazy(() =>
  z.object({
    id,
    name: text,
    ...outcome,
    startedAt: text.optional(),
    completedAt: text.optional(),
    url: text.optional(),
    steps: z.array(z.object({ number: z.int(), name: text, ...outcome })).default([]),
  }),
)
export type ActionsJob = z.infer<typeof ActionsJobSchema>

export const ActionsRunSchema = lazy(() =>
  z.object({
    id,
    number: z.int(),
    attempt: z.int(),
    title: text,
    name: text,
    workflowName: text,
    workflowId: id.optional(),
    ...outcome,
    event: text,
    headBranch: text,
    headSha: text,
    startedAt: text.optional(),
    createdAt: text.optional(),
    updatedAt: text.optional(),
    url: text.optional(),
    /** The jobs of a single run. Empty in lists of runs. */
    jobs: z.array(ActionsJobSchema).default([]),
  }),
)
export type ActionsRun = z.infer<typeof ActionsRunSchema>

/** What the user needs to start a workflow by hand. */
export const ActionsWorkflowDefinitionSchema = lazy(() =>
  z.object({
    workflowId: id,
    ref: text,
    defaultBranch: text,
    dispatchable: flag,
    triggers: z.array(text),
    inputs: z.array(
      z.object({
        name: nonEmpty,
        /**
         * The type of a workflow's input: `boolean`, `choice` or `number`. Any other type is a kind of text.
         */
        type: text,
        defaultValue: z.union([text, z.number(), flag]).optional(),
        required: flag,
        description: text,
        options: z.array(text).default([]),
      }),
    ),
  }),
)
export type ActionsWorkflowDefinition = z.infer<typeof ActionsWorkflowDefinitionSchema>
