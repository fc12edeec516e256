/*
 * Builds the table of named procedures through which clients read and change pull requests. Most
 * entries go through `on`, which finds the project's repository on the forge again for each call
 * and hands it, with the payload, to a function of a sibling module. The plain `procedure` entries
 * take another path: some get the host itself, and the lists go through `list`, which tolerates a
 * project without a forge. Polling is the entry that keeps state in memory between calls, so its
 * handler is created once, together with the table.
 */
import type {
  CallableName,
  ProcedurePayload,
  ProcedureResult,
} from '../../../renderer/contracts/procedures/catalogue.ts'
import { locationHostPath } from '../../../renderer/contracts/records/projects/location.ts'
import type { HostContext } from '../../hostContext.ts'
import { type Procedure, procedure } from '../../http/procedure.ts'
import { createPullRequest } from './createPullRequest.ts'
import { readPushedNames } from '../pushedNames.ts'
import { type ForgeReach, type ForgeRequest, hasForge, isWithoutForge, reachForge } from '../reachForge.ts'
import { changeState, editPullRequest, mergePullRequest, updateBranch } from './changePullRequest.ts'
import { editComment, postComment, setReaction, submitReview } from './discuss.ts'
import { findForgeRepository } from './findForgeRepository.ts'
import { leaveOutNamesakes } from './leaveOutNamesakes.ts'
import { byBranch, findForBranch, listPullRequests } from './listPullRequests.ts'
import { listLabels, listReviewers, requestReviewers, setLabels } from './organise.ts'
import { createPollPullRequests } from './pollPullRequests.ts'
import { readCommitDiff, readDiff } from './readDiff.ts'
import { readDetails, readFiles, readThreads } from './readPullRequest.ts'
import { viewedFiles } from './viewedFiles.ts'

/**
 * Translates the clients' words for a state into those of the forge. The clients' fourth choice,
 * `all`, has no entry here, so callers must handle it before they look up a state.
 */
const FORGE_STATES = { open: 'OPEN', closed: 'CLOSED', merged: 'MERGED' } as const

/**
 * Most operations have two names: `forge…` for clients that know a pull request's
 * source, `gh…` for all others.
 */
export function createPullRequestProcedures(host: HostContext): Procedure[] {
  /**
   * Registers the same operation under several names. Each call first finds the project's repository on the
   * forge.
   */
  function on<Name extends CallableName>(
    names: readonly [Name, ...CallableName[]],
    work: (forge: ForgeReach, payload: ProcedurePayload<Name>) => Promise<ProcedureResult<Name>>,
  ): Procedure[] {
    // Only the first name determines the types that `work` is checked against. The payloads of the
    // other names are cast to that type, so the compiler doesn't notice if one of them lacks a
    // field that `work` reads. Group only names whose payloads and results agree.
    return names.map((name) => ({
      name,
      // If the repository can't be reached, this rejects before `work` starts, so a failed lookup
      // never leaves a half-finished change.
      handle: async (payload) =>
        work(await reachForge(host, payload as ForgeRequest), payload as ProcedurePayload<Name>),
    }))
  }
  // Creates the accessor anew for each call. The marks themselves belong in `host.store`, since
  // they must outlast a restart of the host.
  const viewed = (forge: ForgeReach, number: number) => viewedFiles(host.store, forge, number)

  /**
   * Lists pull requests. Clients request them for every project, so a project without a forge gets an empty
   * list instead of an error.
   */
  async function list(request: ForgeRequest, states?: ('OPEN' | 'CLOSED' | 'MERGED')[]) {
    const forge = await reachForge(host, request, true).catch((error: unknown) => {
      // Only a missing forge counts as an empty list. Other errors, such as a missing sign-in,
      // must reach the client, or it would show "no pull requests" for a project that has some.
      if (isWithoutForge(error)) return undefined
      throw error
    })
    // This answer has neither `hasMore` nor `viewerLogin`, because no account was involved.
    // Clients can't rely on either field.
    if (!forge) return { pullRequests: [] }
    // `states` is undefined for the choice `all`, which leaves the list unfiltered, while `merged`
    // arrives here as `['MERGED']`.
    const { listed, hasMore } = await listPullRequests(forge, { states })
    return { pullRequests: listed, hasMore, viewerLogin: forge.account.login }
  }

  return [
    procedure('ghCheckAvailable', async ({ projectLocation }) => ({
      available: await hasForge(host, locationHostPath(projectLocation)),
    })),
    procedure('ghPollPullRequests', createPollPullRequests(host)),
    procedure('ghCreatePr', (payload) => createPullRequest(host, payload)),
    procedure('forgeCreatePr', (payload) => createPullRequest(host, payload)),

    ...on(['ghGetPrForBranch', 'forgeGetPrForBranch'], async (forge, { branch }) => {
      // A branch without a pull request is a normal case and gives `null`, not an error.
      return (await findForBranch(forge, branch)).pr ?? null
    }),
    ...on(['ghListPrs', 'forgeListPrs'], async (forge) => {
      // Namesakes have to go before `byBranch` runs: it keeps one pull request per branch, so a
      // colleague's could otherwise take the place of the user's own. Unlike polling, this list
      // keeps closed pull requests in a fork too.
      const own = await leaveOutNamesakes(forge.folder, (await listPullRequests(forge, {})).listed)
      // A local branch may have another name on the remote. With the pushed names, a local `mine`
      // that pushes to `fix` gets the pull request of `fix`.
      return { prs: byBranch(own, await readPushedNames(forge.folder)) }
    }),
    procedure('ghListPullRequests', (request) => list(request, ['OPEN'])),
    procedure('forgeListPullRequests', (request) => list(request, ['OPEN'])),
    procedure('forgeListPullRequestsInState', ({ state, ...request }) =>
      list(request, state === 'all' ? undefined : [FORGE_STATES[state]]),
    ),
    ...on(['ghGetPrChecks', 'forgeGetPrChecks'], async (forge, { branch }) => {
      // `place` is where the pull request was found, which for a fork may be the original
      // repository. Numbers count per repository, so reading `pr.number` from `forge` instead
      // could return the checks of an unrelated pull request.
      const { pr, place } = await findForBranch(forge, branch)
      return { checks: pr ? (await readDetails(place, pr.number)).details.checks : [] }
    }),
    ...on(['ghGetPrDetails', 'forgeGetPrDetails'], async (forge, { prNumber }) => {
      const { details, pr } = await readDetails(forge, prNumber)
      return { details, pr }
    }),
    ...on(['ghGetPrFiles', 'forgeGetPrFiles'], async (forge, { prNumber }) => ({
      files: await readFiles(forge, prNumber),
    })),
    ...on(['ghGetPrDiff', 'forgeGetPrDiff'], async (forge, { prNumber }) => ({
      diff: await readDiff(forge, prNumber),
    })),
    ...on(['forgeGetPrCommitDiff'], async (forge, { commit }) => ({
      diff: await readCommitDiff(forge, commit),
    })),
    ...on(['ghGetPrReviewComments', 'forgeGetPrReviewComments'], async (forge, { prNumber }) => ({
      threads: await readThreads(forge, prNumber),
    })),

    ...on(['ghMergePr', 'forgeMergePr'], (forge, payload) =>
      mergePullRequest(forge, payload.prNumber, payload),
    ),
    ...on(['ghMergePrAtHead', 'forgeMergePrAtHead'], (forge, payload) =>
      mergePullRequest(forge, payload.prNumber, payload),
    ),
    ...on(['ghClosePr', 'forgeClosePr'], (forge, { prNumber }) => changeState(forge, prNumber, 'close')),
    ...on(['ghReopenPr', 'forgeReopenPr'], (forge, { prNumber }) => changeState(forge, prNumber, 'reopen')),
    ...on(['ghMarkPrReady', 'forgeMarkPrReady'], (forge, { prNumber }) =>
      changeState(forge, prNumber, 'ready'),
    ),
    ...on(['forgeConvertPrToDraft'], (forge, { prNumber }) => changeState(forge, prNumber, 'draft')),
    ...on(['ghUpdatePrBranch', 'forgeUpdatePrBranch'], (forge, { prNumber, rebase }) =>
      updateBranch(forge, prNumber, rebase),
    ),
    ...on(['forgeEditPr'], (forge, { prNumber, title, body }) =>
      editPullRequest(forge, prNumber, { title, body }),
    ),

    ...on(['ghSubmitPrReview', 'forgeSubmitPrReview'], (forge, payload) =>
      submitReview(forge, payload.prNumber, payload),
    ),
    ...on(['forgeSubmitPrReviewDraft'], (forge, payload) => submitReview(forge, payload.prNumber, payload)),
    ...on(['ghPostPrComment', 'forgePostPrComment'], (forge, { prNumber, body }) =>
      postComment(forge, prNumber, body),
    ),
    ...on(['forgeEditPrComment'], (forge, payload) => editComment(forge, payload.prNumber, payload)),
    ...on(['forgeSetPrReaction'], (forge, payload) => setReaction(forge, payload.prNumber, payload)),

    ...on(['forgeListPrLabelCandidates'], listLabels),
    ...on(['forgeSetPrLabels'], (forge, payload) => setLabels(forge, payload.prNumber, payload)),
    ...on(['forgeListPrReviewerCandidates'], (forge, { query }) => listReviewers(forge, query)),
    ...on(['forgeRequestPrReviewers'], (forge, payload) =>
      requestReviewers(forge, payload.prNumber, payload),
    ),

    ...on(['forgeGetPrViewedFiles'], async (forge, { prNumber }) => viewed(forge, prNumber).list()),
    ...on(['forgeSetPrFileViewed'], async (forge, { prNumber, path, fingerprint }) =>
      viewed(forge, prNumber).mark(path, fingerprint),
    ),
    procedure('forgeGetRepository', (request) => findForgeRepository(host, request)),
  ]
}
