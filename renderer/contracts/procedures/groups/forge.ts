import * as z from 'zod'
import { flag, nonEmpty, text } from '../../kit.ts'
import {
  DiffSideSchema,
  PrAccountSchema,
  PrLabelSchema,
  PrSourceSchema,
  PrSummarySchema,
} from '../../records/git/pullRequest.ts'
import { PrReviewGuideRecordSchema } from '../../records/git/reviewGuide.ts'
import { ModelSelectionSchema } from '../../records/threads/threadConfig.ts'
import { defineProcedureGroup, VOID_RESULT } from '../define.ts'
import { operates, reads } from '../remoteRoute.ts'
import { commitSha, prPayloads, prResults } from './pullRequests.ts'

/**
 * The repository and account with which the client found the pull request. If they are absent, the host takes
 * the repository from the project's remotes, and the account from the project's settings or `gh`.
 */
const onForge = () => ({
  forgeRepository: nonEmpty.optional(),
  forgeAccount: PrAccountSchema.optional(),
})

const onPr = () => prPayloads.onPr().extend(onForge())
const inProject = () => onPr().omit({ prNumber: true })

const reviewer = () => z.object({ id: nonEmpty, login: nonEmpty, team: flag.optional() })

const viewedFiles = () =>
  z.object({
    storage: z.enum(['forge', 'host']),
    /**
     * `fingerprint` identifies the version of the file that the user viewed. If `storage` is `forge`, it is
     * the forge's own name for the file's state instead, such as `VIEWED`.
     */
    files: z.array(z.object({ path: nonEmpty, fingerprint: text })),
  })

export const forgeProcedures = defineProcedureGroup('supervisor', {
  /** Null if the project has no remote on a forge, or if `gh` isn't installed on the host. */
  forgeGetRepository: {
    payload: inProject,
    result: () => PrSourceSchema.nullable(),
    remote: reads('projectLocation'),
  },
  forgeGetPrForBranch: {
    payload: () => prPayloads.branch().extend(onForge()),
    result: prResults.summaryOrNone,
    remote: reads('projectLocation'),
  },
  forgeListPrs: { payload: inProject, result: prResults.byBranch, remote: reads('projectLocation') },
  forgeListPullRequests: { payload: inProject, result: prResults.list, remote: reads('projectLocation') },
  forgeListPullRequestsInState: {
    payload: () => inProject().extend({ state: z.enum(['open', 'closed', 'merged', 'all']) }),
    result: prResults.list,
    remote: reads('projectLocation'),
  },
  forgeGetPrChecks: {
    payload: () => prPayloads.branch().extend(onForge()),
    result: prResults.checks,
    remote: reads('projectLocation'),
  },
  forgeGetPrFiles: { payload: onPr, result: prResults.files, remote: reads('projectLocation') },
  forgeGetPrDiff: { payload: onPr, result: prResults.diff, remote: reads('projectLocation') },
  forgeGetPrCommitDiff: {
    payload: () => onPr().extend({ commit: nonEmpty }),
    result: prResults.diff,
    remote: reads('projectLocation'),
  },
  forgeGetPrDetails: { payload: onPr, result: prResults.details, remote: reads('projectLocation') },
  forgeGetPrReviewComments: { payload: onPr, result: prResults.threads, remote: reads('projectLocation') },

  forgeCreatePr: {
    payload: () => prPayloads.create().extend(onForge()),
    result: PrSummarySchema,
    remote: operates('projectLocation', { timeout: 'long', mutation: true }),
  },
  forgeMergePr: {
    payload: () => prPayloads.merge().extend(onForge()),
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long', mutation: true }),
  },
  forgeMergePrAtHead: {
    payload: () => prPayloads.mergeAtHead().extend(onForge()),
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long', mutation: true }),
  },
  forgeClosePr: {
    payload: onPr,
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },
  forgeReopenPr: {
    payload: onPr,
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },
  forgeMarkPrReady: {
    payload: onPr,
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },
  forgeConvertPrToDraft: {
    payload: onPr,
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },
  forgeUpdatePrBranch: {
    payload: () => prPayloads.updateBranch().extend(onForge()),
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long', mutation: true }),
  },
  forgeEditPr: {
    payload: () => onPr().extend({ title: nonEmpty, body: text }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },

  forgeSubmitPrReview: {
    payload: () => prPayloads.review().extend(onForge()),
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long', mutation: true }),
  },
  forgeSubmitPrReviewDraft: {
    payload: () =>
      prPayloads.review().extend({
        ...onForge(),
        expectedHeadSha: commitSha,
        comments: z.array(
          z.object({ path: nonEmpty, side: DiffSideSchema, line: z.int().min(1), body: nonEmpty }),
        ),
      }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long', mutation: true }),
  },
  forgePostPrComment: {
    payload: () => prPayloads.comment().extend(onForge()),
    result: prResults.comment,
    remote: operates('projectLocation', { mutation: true }),
  },
  forgeEditPrComment: {
    payload: () =>
      onPr().extend({
        commentId: nonEmpty,
        body: nonEmpty,
        /** The text that the user edited. The call fails if somebody else has changed the comment since. */
        expectedBody: text,
        /** The review thread, if this is a comment on the code. */
        threadId: nonEmpty.optional(),
      }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },
  forgeSetPrReaction: {
    payload: () =>
      onPr().extend({
        /** Id of the comment to which the user reacts. Absent for a reaction to the pull request itself. */
        subjectId: nonEmpty.optional(),
        content: nonEmpty,
        reacted: flag,
      }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },

  forgeListPrLabelCandidates: {
    payload: onPr,
    result: () => z.object({ labels: z.array(PrLabelSchema), truncated: flag }),
    remote: reads('projectLocation'),
  },
  forgeSetPrLabels: {
    payload: () => onPr().extend({ add: z.array(nonEmpty), remove: z.array(nonEmpty) }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },
  forgeListPrReviewerCandidates: {
    payload: () => onPr().extend({ query: nonEmpty.optional() }),
    result: () =>
      z.object({
        reviewers: z.array(reviewer().extend({ name: text.optional(), avatarUrl: text.optional() })),
        truncated: flag,
      }),
    remote: reads('projectLocation'),
  },
  forgeRequestPrReviewers: {
    payload: () => onPr().extend({ add: z.array(reviewer()), remove: z.array(reviewer()) }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { mutation: true }),
  },

  forgeGetPrViewedFiles: { payload: onPr, result: viewedFiles, remote: reads('projectLocation') },
  forgeSetPrFileViewed: {
    /** A null fingerprint marks the file as not viewed. */
    payload: () => onPr().extend({ path: nonEmpty, fingerprint: text.nullable() }),
    result: viewedFiles,
    remote: operates('projectLocation', { mutation: true }),
  },
  forgeGetPrReviewGuide: {
    payload: onPr,
    result: PrReviewGuideRecordSchema,
    remote: reads('projectLocation'),
  },
  forgeWritePrReviewGuide: {
    payload: () =>
      onPr().extend({
        agentKind: nonEmpty,
        selection: ModelSelectionSchema,
        language: nonEmpty.optional(),
        instructions: nonEmpty.optional(),
      }),
    result: PrReviewGuideRecordSchema,
    remote: operates('projectLocation', { mutation: true }),
  },
})
