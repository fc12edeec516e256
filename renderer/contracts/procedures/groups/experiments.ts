import * as z from 'zod'
import { count, flag, nonEmpty, text } from '../../kit.ts'
import { ExperimentAssessmentSchema } from '../../records/automation/experiment.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import { defineProcedureGroup, VOID_RESULT } from '../define.ts'

const inProject = () => z.object({ projectLocation: ProjectLocationSchema })

/** `ownerToken` proves that a worktree belongs to this candidate before the host changes or removes it. */
const candidate = () => z.object({ threadId: nonEmpty, branch: nonEmpty, ownerToken: nonEmpty })
const placedCandidates = () => z.array(candidate().extend({ worktreePath: nonEmpty.optional() }))

const snapshotOf = () =>
  inProject().extend({ experimentId: nonEmpty, baseCommit: nonEmpty, candidates: placedCandidates() })

/** In the results, lists of `candidates` have the same order as in the request. */
export const experimentProcedures = defineProcedureGroup('supervisor', {
  createExperimentWorktrees: {
    payload: () =>
      inProject().extend({
        sourceBranch: nonEmpty,
        baseCommit: nonEmpty,
        candidates: z.array(candidate()),
        worktreeRoot: nonEmpty.optional(),
        worktreeOmitRepoDir: flag.optional(),
        copyIgnoredPatterns: z.array(nonEmpty).optional(),
      }),
    result: () =>
      z.object({
        candidates: z.array(
          z.object({
            threadId: nonEmpty,
            branch: nonEmpty,
            path: nonEmpty.optional(),
            /** Why the worktree couldn't be created. */
            error: text.optional(),
          }),
        ),
      }),
  },
  removeExperimentWorktrees: {
    payload: () => inProject().extend({ candidates: placedCandidates() }),
    /** The worktree of each agent was removed, unless there is an error for it. */
    result: () => z.object({ candidates: z.array(z.object({ error: text.optional() })) }),
  },
  captureExperimentSnapshot: {
    payload: snapshotOf,
    result: () =>
      z.object({
        /** One hash for the changes of all agents, to detect later changes. */
        hash: nonEmpty,
        candidates: z.array(z.object({ threadId: nonEmpty, headCommit: nonEmpty })),
      }),
  },
  judgeExperimentSnapshot: {
    payload: () =>
      snapshotOf().extend({
        agentKind: nonEmpty,
        model: nonEmpty.optional(),
        effort: nonEmpty.optional(),
        fast: flag.optional(),
        prompt: text,
        mode: z.enum(['changes', 'responses']),
        responses: z.array(z.object({ threadId: nonEmpty, response: text })).optional(),
      }),
    result: () =>
      z.object({
        winnerThreadId: nonEmpty,
        rationale: text,
        assessments: z.array(ExperimentAssessmentSchema),
        hash: nonEmpty,
      }),
  },
  cancelJudgeExperiment: { payload: () => z.object({ experimentId: nonEmpty }), result: VOID_RESULT },
  getExperimentCandidateStats: {
    payload: () => inProject().extend({ baseRef: nonEmpty }),
    result: () => z.object({ files: count, insertions: count, deletions: count }),
  },
})
