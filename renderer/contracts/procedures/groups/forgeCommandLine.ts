import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'
import {
  ActionsRunSchema,
  ActionsWorkflowDefinitionSchema,
  ActionsWorkflowSchema,
} from '../../records/git/actionsRun.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import { ForgeAccountSchema } from '../../records/projects/project.ts'
import { PrListSummarySchema, PrSummarySchema } from '../../records/git/pullRequest.ts'
import { ForgePollingProblemSchema } from '../../wire/gitStateDelta.ts'
import { defineProcedureGroup, VOID_RESULT } from '../define.ts'
import { manages, operates, reads } from '../remoteRoute.ts'
import { prPayloads, prResults } from './pullRequests.ts'

const id = lazy(() => z.int().min(1))
const inProject = lazy(() => z.object({ projectLocation: ProjectLocationSchema }))

/** `ghAccount` is the account chosen for the project. If it is absent, the host chooses one. */
const ciProject = lazy(() => inProject.extend({ ghAccount: ForgeAccountSchema.optional() }))
const onWorkflow = () => ciProject.extend({ workflowId: id, ref: nonEmpty.optional() })
const onRun = () => ciProject.extend({ runId: id })

export const CloneSourceSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('url'), url: nonEmpty }),
    z.object({ kind: z.literal('github'), nameWithOwner: nonEmpty, account: ForgeAccountSchema }),
  ]),
)
export type CloneSource = z.infer<typeof CloneSourceSchema>

export const forgeCommandLineProcedures = defineProcedureGroup('supervisor', {
  ghCheckAvailable: {
    payload: () => inProject.extend({ detail: z.enum(['summary', 'full']).optional() }),
    result: () => z.object({ available: flag }),
    remote: reads('projectLocation'),
  },
  ghPollPullRequests: {
    payload: () =>
      inProject.extend({
        branch: nonEmpty.optional(),
        state: z.enum(['all', 'open']).optional(),
        retry: flag.optional(),
      }),
    result: () =>
      z.object({
        status: z.enum(['ready', 'blocked']),
        /** The pull requests, keyed by branch. */
        prs: z.record(text, PrSummarySchema),
        pullRequests: z.array(PrListSummarySchema),
        /** Why the host can't read from the forge. */
        problem: ForgePollingProblemSchema.optional(),
      }),
    remote: reads('projectLocation'),
  },
  ghGetPrForBranch: {
    payload: prPayloads.branch,
    result: prResults.summaryOrNone,
    remote: reads('projectLocation'),
  },
  ghListPrs: { payload: inProject, result: prResults.byBranch, remote: reads('projectLocation') },
  ghListPullRequests: { payload: inProject, result: prResults.list, remote: reads('projectLocation') },
  ghCreatePr: {
    payload: prPayloads.create,
    result: PrSummarySchema,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  ghMergePr: {
    payload: prPayloads.merge,
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  ghMergePrAtHead: {
    payload: prPayloads.mergeAtHead,
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  ghClosePr: { payload: prPayloads.onPr, result: VOID_RESULT, remote: operates('projectLocation') },
  ghReopenPr: { payload: prPayloads.onPr, result: VOID_RESULT, remote: operates('projectLocation') },
  ghMarkPrReady: { payload: prPayloads.onPr, result: VOID_RESULT, remote: operates('projectLocation') },
  ghUpdatePrBranch: {
    payload: prPayloads.updateBranch,
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  ghSubmitPrReview: {
    payload: prPayloads.review,
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  ghPostPrComment: {
    payload: prPayloads.comment,
    result: prResults.comment,
    remote: operates('projectLocation'),
  },
  ghGetPrChecks: { payload: prPayloads.branch, result: prResults.checks, remote: reads('projectLocation') },
  ghGetPrFiles: { payload: prPayloads.onPr, result: prResults.files, remote: reads('projectLocation') },
  ghGetPrDiff: { payload: prPayloads.onPr, result: prResults.diff, remote: reads('projectLocation') },
  ghGetPrDetails: { payload: prPayloads.onPr, result: prResults.details, remote: reads('projectLocation') },
  ghGetPrReviewComments: {
    payload: prPayloads.onPr,
    result: prResults.threads,
    remote: reads('projectLocation'),
  },

  ghListWorkflows: {
    payload: ciProject,
    result: () =>
      z.object({
        workflows: z.array(ActionsWorkflowSchema),
        /** The account with which the workflows were read. */
        account: ForgeAccountSchema.optional(),
      }),
    remote: reads('projectLocation'),
  },
  ghListWorkflowRuns: {
    /** Returns the newest runs, at most `limit`. */
    payload: () => ciProject.extend({ workflowId: id.optional(), limit: count.optional() }),
    result: () => z.object({ runs: z.array(ActionsRunSchema) }),
    remote: reads('projectLocation'),
  },
  ghGetWorkflowRun: {
    payload: onRun,
    result: () => z.object({ run: ActionsRunSchema }),
    remote: reads('projectLocation'),
  },
  ghGetWorkflowDefinition: {
    payload: onWorkflow,
    result: () => z.object({ definition: ActionsWorkflowDefinitionSchema }),
    remote: reads('projectLocation'),
  },
  ghDispatchWorkflow: {
    payload: () => onWorkflow().extend({ inputs: z.record(nonEmpty, text).default({}) }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  ghRerunWorkflowRun: {
    payload: () => onRun().extend({ failedOnly: flag.default(false) }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  ghCancelWorkflowRun: { payload: onRun, result: VOID_RESULT, remote: operates('projectLocation') },
  ghDeleteWorkflowRun: { payload: onRun, result: VOID_RESULT, remote: operates('projectLocation') },

  /*
   * These procedures are for cloning a repository. They need the permission to manage projects, because they
   * show everything that an account can see. `runtime` names the machine whose forge accounts and tools are
   * used.
   */
  ghListAccounts: {
    payload: () => z.object({ runtime: ProjectLocationSchema }),
    result: () => z.object({ accounts: z.array(ForgeAccountSchema.extend({ active: flag })) }),
    remote: manages('runtime', { size: '64 KB' }),
  },
  ghListRepos: {
    payload: () => z.object({ runtime: ProjectLocationSchema, account: ForgeAccountSchema }),
    result: () =>
      z.object({
        repos: z.array(
          z.object({
            nameWithOwner: nonEmpty,
            description: text.nullish(),
            isPrivate: flag,
            pushedAt: text.optional(),
          }),
        ),
      }),
    remote: manages('runtime', { size: '64 KB' }),
  },
  cloneRepo: {
    payload: () =>
      z.object({ parentLocation: ProjectLocationSchema, name: nonEmpty, source: CloneSourceSchema }),
    result: () => z.object({ path: nonEmpty }),
    remote: manages('parentLocation'),
  },
})
