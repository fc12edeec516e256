/*
 * Describes a host's load: how its limits were resolved, the limits themselves, and the sessions
 * and git processes that count towards them. Small factory functions build the shapes that recur,
 * so sessions of all three kinds, and git lanes, report the same fields. `gitProcesses` may be
 * absent as a whole, and so may some of its parts, so readers must handle both cases.
 */
import * as z from 'zod'
import { count, lazy, nonEmpty } from '../../kit.ts'

const sessions = () => z.object({ active: count, pending: count, retiring: count })
/**
 * A duration that may be missing. Fractions are accepted, negative values aren't.
 */
const milliseconds = () => z.number().nonnegative().optional()
/**
 * `limit` is at least 1, so a lane can't be reported as closed by a limit of 0. The four durations
 * may each be missing.
 */
const gitLane = () =>
  z.object({
    limit: z.int().min(1),
    active: count,
    queued: count,
    maxActive: count,
    queueWaitMs: milliseconds(),
    maxQueueWaitMs: milliseconds(),
    executionMs: milliseconds(),
    maxExecutionMs: milliseconds(),
  })
/**
 * Unlike a lane, this carries no limit or durations, just what runs and what waits.
 */
const environmentLoad = () => z.object({ active: count, queued: count })

/** The limits on what a host runs at the same time, where they come from, and how much is in use. */
export const HostResourceStatusSchema = lazy(() =>
  z.object({
    resolution: z.object({
      kind: z.enum(['configured', 'absent', 'missing', 'retained', 'unavailable']),
      problem: z
        .enum([
          'settings-document-unreadable',
          'settings-document-unparseable',
          'settings-document-not-object',
          'host-resource-admission-invalid',
        ])
        .optional(),
    }),
    policy: z.object({
      maxActiveAgentSessions: count,
      maxActiveTerminalShells: count,
      maxActiveGenerationHelpers: count,
      overloadRetryAfterMs: count,
      /** Why the host refuses to start anything new. */
      refuseNewStarts: nonEmpty.optional(),
    }),
    usage: z.object({
      agentSessions: sessions(),
      terminalShells: sessions(),
      generationHelpers: sessions(),
      total: count,
      refusals: count,
    }),
    gitProcesses: z
      .object({
        short: gitLane(),
        long: gitLane(),
        checkout: gitLane().optional(),
        admitted: count,
        queueFullRefusals: count,
        waitTimeoutRefusals: count,
        cancellations: count,
        slowFetches: count.optional(),
        environments: z
          .object({ posix: environmentLoad(), windows: environmentLoad(), wsl: environmentLoad() })
          .optional(),
      })
      .optional(),
  }),
)
export type HostResourceStatus = z.infer<typeof HostResourceStatusSchema>
