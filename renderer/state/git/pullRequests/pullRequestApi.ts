/*
 * Turns operations on pull requests into calls to the host. A caller builds an object of request
 * functions for one source, and each function closes over that source. With a source, requests go
 * to the `forge…` procedures, and `withSource` adds the repository and account to the payload.
 * Without one, most go to the matching `gh…` procedure with the payload unchanged. Nothing is
 * cached here, so another source needs a new object.
 */
import type { ProcedurePayload as Payload } from '../../../contracts/procedures/catalogue.ts'
import type { PrSource } from '../../../contracts/records/git/pullRequest.ts'
import { callHost } from '../../../runtime/bridge.ts'

/**
 * The requests for a pull request. If its source (repository and account) is known, the host gets it with
 * each request. Otherwise, the host determines the source itself.
 */
export function pullRequestApi(source: PrSource | undefined) {
  const on = <Fields>(payload: Fields) => withSource(payload, source)
  return {
    forBranch: (p: Payload<'ghGetPrForBranch'>) =>
      source ? callHost('forgeGetPrForBranch', on(p)) : callHost('ghGetPrForBranch', p),
    details: (p: Payload<'ghGetPrDetails'>) =>
      source ? callHost('forgeGetPrDetails', on(p)) : callHost('ghGetPrDetails', p),
    threads: (p: Payload<'ghGetPrReviewComments'>) =>
      source ? callHost('forgeGetPrReviewComments', on(p)) : callHost('ghGetPrReviewComments', p),
    files: (p: Payload<'ghGetPrFiles'>) =>
      source ? callHost('forgeGetPrFiles', on(p)) : callHost('ghGetPrFiles', p),
    diff: (p: Payload<'ghGetPrDiff'>) =>
      source ? callHost('forgeGetPrDiff', on(p)) : callHost('ghGetPrDiff', p),
    comment: (p: Payload<'ghPostPrComment'>) =>
      source ? callHost('forgePostPrComment', on(p)) : callHost('ghPostPrComment', p),
    review: (p: Payload<'ghSubmitPrReview'>) =>
      source ? callHost('forgeSubmitPrReview', on(p)) : callHost('ghSubmitPrReview', p),
    merge(p: Payload<'ghMergePr'>, expectedHeadSha?: string) {
      // An empty SHA counts as none: the request then names no expected head commit.
      if (!expectedHeadSha) return source ? callHost('forgeMergePr', on(p)) : callHost('ghMergePr', p)
      const atHead = { ...p, expectedHeadSha }
      // The expected head goes to procedures of its own, not to the plain merge procedures as an
      // extra field.
      return source ? callHost('forgeMergePrAtHead', on(atHead)) : callHost('ghMergePrAtHead', atHead)
    },
    close: (p: Payload<'ghClosePr'>) => (source ? callHost('forgeClosePr', on(p)) : callHost('ghClosePr', p)),
    reopen: (p: Payload<'ghReopenPr'>) =>
      source ? callHost('forgeReopenPr', on(p)) : callHost('ghReopenPr', p),
    ready: (p: Payload<'ghMarkPrReady'>) =>
      source ? callHost('forgeMarkPrReady', on(p)) : callHost('ghMarkPrReady', p),
    updateBranch: (p: Payload<'ghUpdatePrBranch'>) =>
      source ? callHost('forgeUpdatePrBranch', on(p)) : callHost('ghUpdatePrBranch', p),
    // The next two requests have the same name with and without a source.
    edit: (p: Payload<'forgeEditPr'>) => callHost('forgeEditPr', on(p)),
    // Without a source, `withSource` returns the payload as it is, so the host receives no
    // repository or account here.
    editComment: (p: Payload<'forgeEditPrComment'>) => callHost('forgeEditPrComment', on(p)),
  }
}

/** Requests that are only available if the source (repository and account) of the pull request is known. */
export function forgePullRequestApi(source: PrSource) {
  // The source is required here, so these requests have no `gh…` fallback. A caller that may lack
  // a source has to check for it before building this object.
  const on = <Fields>(payload: Fields) => withSource(payload, source)
  return {
    labelCandidates: (p: Payload<'forgeListPrLabelCandidates'>) =>
      callHost('forgeListPrLabelCandidates', on(p)),
    reviewerCandidates: (p: Payload<'forgeListPrReviewerCandidates'>) =>
      callHost('forgeListPrReviewerCandidates', on(p)),
    setLabels: (p: Payload<'forgeSetPrLabels'>) => callHost('forgeSetPrLabels', on(p)),
    requestReviewers: (p: Payload<'forgeRequestPrReviewers'>) => callHost('forgeRequestPrReviewers', on(p)),
    convertToDraft: (p: Payload<'forgeConvertPrToDraft'>) => callHost('forgeConvertPrToDraft', on(p)),
    commitDiff: (p: Payload<'forgeGetPrCommitDiff'>) => callHost('forgeGetPrCommitDiff', on(p)),
    react: (p: Payload<'forgeSetPrReaction'>) => callHost('forgeSetPrReaction', on(p)),
    submitDraft: (p: Payload<'forgeSubmitPrReviewDraft'>) => callHost('forgeSubmitPrReviewDraft', on(p)),
  }
}

/** Returns the same key for pull requests read from one repository through one account. */
export function prSourceKey(source: PrSource | undefined): string | undefined {
  // An unknown source has no key, which keeps it distinct from a known repository without an
  // account.
  if (!source) return undefined
  const { account, repository } = source
  // Encoding an array keeps the parts apart, so host "a" with login "bc" can't collide with host
  // "ab" and login "c". Without an account, the first three entries become null.
  return JSON.stringify([account?.forge, account?.host, account?.login, repository])
}

/**
 * The result keeps the type `Fields`, so the type checker doesn't show callers the added fields.
 * They replace fields of the same name in the payload. If the source has no account,
 * `forgeAccount` is left out instead of being sent as undefined.
 */
function withSource<Fields>(payload: Fields, source: PrSource | undefined): Fields {
  if (!source) return payload
  const { repository, account } = source
  return { ...payload, forgeRepository: repository, ...(account && { forgeAccount: account }) }
}
