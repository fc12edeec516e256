import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import type { PrMergeMethod } from '../../../renderer/contracts/records/git/pullRequest.ts'
import { type ForgeReach, refuse } from '../reachForge.ts'

const FIND = `query($owner: String!, $name: String!, $number: Int!) {
  repository(owner: $owner, name: $name) {
    pullRequest(number: $number) { id state isDraft title body headRefOid mergeable mergeStateStatus isInMergeQueue
      isMergeQueueEnabled }
  }
}`
const PullRequestSchema = z.object({
  id: z.string(),
  state: z.string(),
  isDraft: z.boolean(),
  title: z.string(),
  body: z.string(),
  headRefOid: z.string(),
  mergeable: z.string(),
  mergeStateStatus: z.string(),
  isInMergeQueue: z.boolean(),
  isMergeQueueEnabled: z.boolean(),
})
const FindSchema = z.object({ repository: z.object({ pullRequest: PullRequestSchema }) })

/** Reads the pull request's id, which every change needs, and its current state. */
export async function findPullRequest({ query, owner, name }: ForgeReach, number: number) {
  return (await query(FIND, { owner, name, number }, FindSchema)).repository.pullRequest
}

/** Runs a mutation, and ignores its result. */
export async function mutate(forge: ForgeReach, mutation: string, input: object): Promise<void> {
  const type = `${mutation[0]!.toUpperCase()}${mutation.slice(1)}Input`
  const text = `mutation($input: ${type}!) { done: ${mutation}(input: $input) { clientMutationId } }`
  await forge.query(text, { input }, z.unknown())
}

const LOOKS = 5
const BETWEEN_LOOKS_MS = 1000

/**
 * Reads the pull request, and waits until the forge knows whether it can be merged. The forge only determines
 * that on request, and again after each merge into the same base. Until then it reports `UNKNOWN`, and would
 * let an administrator bypass every rule.
 */
async function findWithObstacles(forge: ForgeReach, number: number) {
  let found = await findPullRequest(forge, number)
  for (let looks = 1; looks < LOOKS && isUnknown(found); looks += 1) {
    await wait(BETWEEN_LOOKS_MS)
    found = await findPullRequest(forge, number)
  }
  return found
}

const isUnknown = ({ state, mergeStateStatus }: z.infer<typeof PullRequestSchema>) =>
  state === 'OPEN' && mergeStateStatus === 'UNKNOWN'

type Merge = {
  method: PrMergeMethod
  admin: boolean
  expectedHeadSha?: string
  /** Checked right before the merge, since determining the merge status takes seconds. */
  isStillWanted?(): boolean
}

/**
 * Merges a pull request. The forge lets administrators bypass the repository's rules without asking, so the
 * rules are checked here first. Succeeds if the pull request is already merged at the expected commit: the
 * answer to an earlier request may have been lost.
 */
export async function mergePullRequest(
  forge: ForgeReach,
  number: number,
  { method, admin, expectedHeadSha, isStillWanted }: Merge,
) {
  const found = await findWithObstacles(forge, number)
  const { id, state, headRefOid, mergeable, mergeStateStatus } = found
  if (expectedHeadSha && headRefOid !== expectedHeadSha) refuseOldHead()
  if (state === 'MERGED' || found.isInMergeQueue) return
  if (isUnknown(found) && !admin) refuse('forge_not_mergeable', STILL_UNKNOWN)
  const obstacle = mergeable === 'CONFLICTING' ? OBSTACLES.DIRTY : OBSTACLES[mergeStateStatus]
  if (obstacle && !(admin && mergeStateStatus !== 'DIRTY')) refuse('forge_not_mergeable', obstacle)
  if (isStillWanted && !isStillWanted()) return
  const wanted = { pullRequestId: id, expectedHeadOid: headRefOid }
  // A merge queue has its own merge method, so only set one for direct merges.
  const merge =
    found.isMergeQueueEnabled && !admin
      ? mutate(forge, 'enqueuePullRequest', wanted)
      : mutate(forge, 'mergePullRequest', { ...wanted, mergeMethod: method.toUpperCase() })
  await merge.catch((error: unknown) => {
    if (error instanceof Error && /head branch was modified/i.test(error.message)) refuseOldHead()
    throw error
  })
}

const refuseOldHead = () =>
  refuse('forge_head_changed', 'The pull request has new commits. Reload it before you merge.')

/**
 * The message for each state in which the forge refuses a merge. Clients offer to merge as an administrator
 * if it contains "base branch policy".
 */
export const OBSTACLES: Record<string, string> = {
  BLOCKED: 'The base branch policy prohibits the merge: a review or a check is missing.',
  BEHIND: 'The base branch policy prohibits the merge: the branch is not up to date with its base.',
  DIRTY: 'The pull request conflicts with its base branch. Resolve the conflicts first.',
}

/**
 * This obstacle only prevents automatic merges. Users can still merge manually, unless the forge requires
 * these checks.
 */
export const CHECKS_LEFT = "Some checks haven't passed."

const STILL_UNKNOWN = 'The forge is still checking whether this can be merged. Try again in a moment.'

type Change = 'close' | 'reopen' | 'ready' | 'draft'

const CHANGES = {
  close: { mutation: 'closePullRequest', isDone: (one) => one.state === 'CLOSED' },
  reopen: { mutation: 'reopenPullRequest', isDone: (one) => one.state === 'OPEN' },
  ready: { mutation: 'markPullRequestReadyForReview', isDone: (one) => !one.isDraft },
  draft: { mutation: 'convertPullRequestToDraft', isDone: (one) => one.isDraft },
} satisfies Record<Change, { mutation: string; isDone(one: z.infer<typeof PullRequestSchema>): boolean }>

export async function changeState(forge: ForgeReach, number: number, change: Change): Promise<void> {
  const found = await findPullRequest(forge, number)
  const { mutation, isDone } = CHANGES[change]
  if (!isDone(found)) await mutate(forge, mutation, { pullRequestId: found.id })
}

export async function updateBranch(forge: ForgeReach, number: number, rebase: boolean): Promise<void> {
  const { id: pullRequestId, headRefOid: expectedHeadOid } = await findPullRequest(forge, number)
  const updateMethod = rebase ? 'REBASE' : 'MERGE'
  await mutate(forge, 'updatePullRequestBranch', { pullRequestId, expectedHeadOid, updateMethod })
}

export async function editPullRequest(
  forge: ForgeReach,
  number: number,
  texts: { title: string; body: string },
) {
  const { id: pullRequestId } = await findPullRequest(forge, number)
  await mutate(forge, 'updatePullRequest', { pullRequestId, ...texts })
}
