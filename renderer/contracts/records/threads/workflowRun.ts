import * as z from 'zod'
import { count, lazy, nonEmpty, text } from '../../kit.ts'

/**
 * An agent that a workflow has started. Times are in milliseconds, and absent until they apply: a queued
 * agent has no `startedAt`, for example.
 */
export const WorkflowRunAgentSchema = lazy(() =>
  z.object({
    agentId: nonEmpty,
    label: text,
    /** `done`, `failed` or `cancelled`. Any other state means that the agent is still running. */
    state: nonEmpty,
    phaseTitle: text.optional(),
    model: text.optional(),
    tokens: count.optional(),
    toolCalls: count.optional(),
    queuedAt: z.number().optional(),
    startedAt: z.number().optional(),
    lastProgressAt: z.number().optional(),
    durationMs: z.number().optional(),
    lastToolName: text.optional(),
    promptPreview: text.optional(),
    resultPreview: text.optional(),
    /** The agent's conversation. Only present if the request set `includeAgentChats`. */
    chat: z
      .array(
        z.object({
          role: text,
          title: text.optional(),
          timestamp: text.optional(),
          text: text.optional(),
        }),
      )
      .optional(),
  }),
)
export type WorkflowRunAgent = z.infer<typeof WorkflowRunAgentSchema>

/**
 * One run of a workflow, a script that starts agents in phases. Read from the records of the agent that runs
 * it.
 */
export const WorkflowRunSchema = lazy(() =>
  z.object({
    runId: nonEmpty,
    description: text.optional(),
    status: z.enum(['running', 'completed', 'failed', 'cancelled']).optional(),
    agentCount: count.default(0),
    totalTokens: count.optional(),
    totalToolCalls: count.optional(),
    startTime: z.number().optional(),
    durationMs: z.number().optional(),
    phases: z.array(z.object({ title: text, agents: z.array(WorkflowRunAgentSchema) })),
    unphasedAgents: z.array(WorkflowRunAgentSchema),
  }),
)
export type WorkflowRun = z.infer<typeof WorkflowRunSchema>
