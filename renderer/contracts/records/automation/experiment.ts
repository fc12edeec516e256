import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { PromptSegmentSchema } from '../threads/promptSegment.ts'

export const ExperimentAssessmentSchema = lazy(() => z.looseObject({ threadId: nonEmpty, rationale: text }))
export type ExperimentAssessment = z.infer<typeof ExperimentAssessmentSchema>

export const ExperimentCandidateSchema = lazy(() =>
  z.looseObject({
    threadId: nonEmpty,
    agentKind: nonEmpty,
    agentLabel: text.optional(),
    model: text.optional(),
    effort: text.optional(),
    fast: flag.optional(),
    /** Only while the candidate owns an existing worktree. */
    worktreePath: nonEmpty.optional(),
    worktreeBranch: nonEmpty,
    worktreeOwnerToken: nonEmpty,
    worktreeState: z.enum(['pending', 'owned', 'removed']),
  }),
)
export type ExperimentCandidate = z.infer<typeof ExperimentCandidateSchema>

/** The chosen candidate. What a judging agent had to say comes only with its choice. */
export const ExperimentCrownSchema = lazy(() =>
  z.looseObject({
    threadId: nonEmpty,
    source: z.enum(['user', 'ai']),
    createdAt: text,
    rationale: text.optional(),
    assessments: z.array(ExperimentAssessmentSchema).optional(),
    comparisonMode: z.enum(['changes', 'responses']).optional(),
    modelLabel: text.optional(),
    /** Of the changes that were judged. Merging is refused once they have changed. */
    snapshotHash: text.optional(),
  }),
)
export type ExperimentCrown = z.infer<typeof ExperimentCrownSchema>

/** How far the host is with a judgement. */
export const JudgeProgressSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('captured'),
      threadId: nonEmpty,
      files: count,
      insertions: count,
      deletions: count,
      /** Changed files that the judge is not shown, for their size. */
      omittedFiles: count.optional(),
    }),
    z.object({ kind: z.literal('captured-response'), threadId: nonEmpty, characters: count }),
    z.object({ kind: z.literal('judging') }),
  ]),
)
export type JudgeProgress = z.infer<typeof JudgeProgressSchema>

export const JudgeProgressEventSchema = lazy(() =>
  z.object({
    type: z.literal('experiment-judge-progress'),
    experimentId: nonEmpty,
    progress: JudgeProgressSchema,
  }),
)

/**
 * One prompt given to several agents, each on a worktree of its own. Open, since clients send the whole record
 * back to the host that keeps it.
 */
export const ExperimentRecordSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    projectId: nonEmpty,
    title: text,
    prompt: textUnits(1, 100_000),
    segments: z.array(PromptSegmentSchema).optional(),
    baseBranch: nonEmpty,
    baseCommit: nonEmpty,
    status: z.enum(['running', 'decided']),
    winnerThreadId: nonEmpty.optional(),
    /** Of the winner. Of one that has changed nothing it is the base commit. */
    mergedCommit: nonEmpty.optional(),
    crown: ExperimentCrownSchema.optional(),
    createdAt: text,
    updatedAt: text,
    candidates: z.array(ExperimentCandidateSchema).min(1),
  }),
)
export type Experiment = z.infer<typeof ExperimentRecordSchema>
