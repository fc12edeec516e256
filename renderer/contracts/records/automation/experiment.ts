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
    /** Absent before the agent's worktree is created and after it is removed. */
    worktreePath: nonEmpty.optional(),
    worktreeBranch: nonEmpty,
    worktreeOwnerToken: nonEmpty,
    worktreeState: z.enum(['pending', 'owned', 'removed']),
  }),
)
export type ExperimentCandidate = z.infer<typeof ExperimentCandidateSchema>

/** The winner that the user or an agent has chosen, with the assessment of each result if an agent did. */
export const ExperimentCrownSchema = lazy(() =>
  z.looseObject({
    threadId: nonEmpty,
    source: z.enum(['user', 'ai']),
    createdAt: text,
    rationale: text.optional(),
    assessments: z.array(ExperimentAssessmentSchema).optional(),
    comparisonMode: z.enum(['changes', 'responses']).optional(),
    modelLabel: text.optional(),
    /**
     * Hash of the changes that the comparing agent has judged. The client refuses to merge if they have
     * changed since.
     */
    snapshotHash: text.optional(),
  }),
)
export type ExperimentCrown = z.infer<typeof ExperimentCrownSchema>

/** The progress of the agent that compares the candidates. */
export const JudgeProgressSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('captured'),
      threadId: nonEmpty,
      files: count,
      insertions: count,
      deletions: count,
      /** Number of changed files that are too large to show to the agent that compares the results. */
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

/** Keeps unknown members, because clients send the whole record back to the host. */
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
    /**
     * The merged commit of the agent whose result was the best. If that agent has changed nothing, this is
     * the base commit.
     */
    mergedCommit: nonEmpty.optional(),
    crown: ExperimentCrownSchema.optional(),
    createdAt: text,
    updatedAt: text,
    candidates: z.array(ExperimentCandidateSchema).min(1),
  }),
)
export type Experiment = z.infer<typeof ExperimentRecordSchema>
