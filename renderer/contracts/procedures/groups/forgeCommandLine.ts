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
import { prPayloads, prResults } from './pullRequests.ts'

const id = lazy(() => z.int().min(1))
const inProject = lazy(() => z.object({ projectLocation: ProjectLocationSchema }))

/** Workflows and runs are read with the project's own account, else with the one the host chooses. */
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
        /** By branch. */
        prs: z.record(text, PrSummarySchema),
        pullRequests: z.array(PrListSummarySchema),
        /** Why the forge can't be asked. */
        problem: ForgePollingProblemSchema.optional(),
      }),
  },
  ghGetPrForBranch: { payload: prPayloads.branch, result: prResults.summaryOrNone },
  ghListPrs: { payload: inProject, result: prResults.byBranch },
  ghListPullRequests: { payload: inProject, result: prResults.list },
  ghCreatePr: { payload: prPayloads.create, result: PrSummarySchema },
  ghMergePr: { payload: prPayloads.merge, result: VOID_RESULT },
  ghMergePrAtHead: { payload: prPayloads.mergeAtHead, result: VOID_RESULT },
  ghClosePr: { payload: prPayloads.onPr, result: VOID_RESULT },
  ghReopenPr: { payload: prPayloads.onPr, result: VOID_RESULT },
  ghMarkPrReady: { payload: prPayloads.onPr, result: VOID_RESULT },
  ghUpdatePrBranch: { payload: prPayloads.updateBranch, result: VOID_RESULT },
  ghSubmitPrReview: { payload: prPayloads.review, result: VOID_RESULT },
  ghPostPrComment: { payload: prPayloads.comment, result: prResults.comment },
  ghGetPrChecks: { payload: prPayloads.branch, result: prResults.checks },
  ghGetPrFiles: { payload: prPayloads.onPr, result: prResults.files },
  ghGetPrDiff: { payload: prPayloads.onPr, result: prResults.diff },
  ghGetPrDetails: { payload: prPayloads.onPr, result: prResults.details },
  ghGetPrReviewComments: { payload: prPayloads.onPr, result: prResults.threads },

  ghListWorkflows: {
    payload: ciProject,
    result: () =>
      z.object({
        workflows: z.array(ActionsWorkflowSchema),
        /** With which the list was read. */
        account: ForgeAccountSchema.optional(),
      }),
  },
  ghListWorkflowRuns: {
    /** The newest, as many as asked for. */
    payload: () => ciProject.extend({ workflowId: id.optional(), limit: count.optional() }),
    result: () => z.object({ runs: z.array(ActionsRunSchema) }),
  },
  ghGetWorkflowRun: { payload: onRun, result: () => z.object({ run: ActionsRunSchema }) },
  ghGetWorkflowDefinition: {
    payload: onWorkflow,
    result: () => z.object({ definition: ActionsWorkflowDefinitionSchema }),
  },
  ghDispatchWorkflow: {
    payload: () => onWorkflow().extend({ inputs: z.record(nonEmpty, text).default({}) }),
    result: VOID_RESULT,
  },
  ghRerunWorkflowRun: {
    payload: () => onRun().extend({ failedOnly: flag.default(false) }),
    result: VOID_RESULT,
  },
  ghCancelWorkflowRun: { payload: onRun, result: VOID_RESULT },
  ghDeleteWorkflowRun: { payload: onRun, result: VOID_RESULT },

  /* `runtime` names the machine whose forge accounts and tools are used. */
  ghListAccounts: {
    payload: () => z.object({ runtime: ProjectLocationSchema }),
    result: () => z.object({ accounts: z.array(ForgeAccountSchema.extend({ active: flag })) }),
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
  },
  cloneRepo: {
    payload: () =>
      z.object({ parentLocation: ProjectLocationSchema, name: nonEmpty, source: CloneSourceSchema }),
    result: () => z.object({ path: nonEmpty }),
  },
})
