/*
 * Writes comments, reviews, edits and reactions to a pull request, reading its current state from
 * the forge before a change goes out. New comments and reviews share one path that guards against
 * duplicates: take a snapshot of the newest entries, look for the result of an earlier attempt,
 * send, and after a lost connection read again and compare. What stays uncertain is remembered in
 * the module-level `unsure` map, so it is known only to this process and is gone after a restart.
 * Edits and reactions on a comment first check that the comment belongs to the given pull request.
 */
import * as z from 'zod'
import type {
  DiffSide,
  PrComment,
  PrReviewDecision,
} from '../../../renderer/contracts/records/git/pullRequest.ts'
import { isForgeRefusal } from '../callForge.ts'
import { type ForgeReach, refuse } from '../reachForge.ts'
import { findPullRequest, mutate } from './changePullRequest.ts'
import { COMMENT, CommentSchema } from './readPullRequest.ts'

const POST = `mutation($input: AddCommentInput!) {
  addComment(input: $input) { commentEdge { node { ${COMMENT} } } }
}`
const PostedSchema = z.object({
  addComment: z.object({ commentEdge: z.object({ node: CommentSchema }) }),
})

/**
 * Serves both as the snapshot before sending and as the second look after a lost connection. It
 * covers only the ten latest comments and ten latest reviews, so an entry that ten newer ones have
 * pushed out is no longer recognised.
 */
const NEWEST = `query($owner: String!, $name: String!, $number: Int!) {
  repository(owner: $owner, name: $name) {
    pullRequest(number: $number) {
      id headRefOid
      comments(last: 10) { nodes { ${COMMENT} } }
      reviews(last: 10) { nodes { id body author { login } } }
    }
  }
}`
const NewestSchema = z.object({
  repository: z.object({
    pullRequest: z.object({
      id: z.string(),
      headRefOid: z.string(),
      comments: z.object({ nodes: z.array(CommentSchema) }),
      reviews: z.object({
        nodes: z.array(
          z.object({ id: z.string(), body: z.string(), author: z.object({ login: z.string() }).nullable() }),
        ),
      }),
    }),
  }),
})

/**
 * The snapshot has to be read before sending, because an entry counts as new only if its id is
 * missing from it. Returns the comment as the forge stored it, whether it was sent now or by an
 * earlier attempt.
 */
export async function postComment(forge: ForgeReach, number: number, body: string): Promise<PrComment> {
  const { id: subjectId, comments: before } = await readNewest(forge, number)
  const sent = { key: keyOf(forge, number, { body }), before: before.nodes }
  // On a first attempt, `takeUnsure` hands back `before.nodes` itself, so nothing can be new and
  // the comment is sent. On a retry it hands back the older snapshot, and a comment that arrived
  // since then is returned instead of being posted twice.
  const arrived = findNewOwn(forge, body, takeUnsure(sent), before.nodes)
  if (arrived) return arrived
  try {
    return (await forge.query(POST, { input: { subjectId, body } }, PostedSchema)).addComment.commentEdge.node
  } catch (error) {
    const readAgain = async () => (await readNewest(forge, number)).comments.nodes
    return orWhatArrived(error, sent, async () => findNewOwn(forge, body, before.nodes, await readAgain()))
  }
}

type Review = {
  decision: PrReviewDecision
  body: string
  expectedHeadSha?: string
  comments?: readonly { path: string; side: DiffSide; line: number; body: string }[]
}

const EVENTS = { comment: 'COMMENT', approve: 'APPROVE', 'request-changes': 'REQUEST_CHANGES' } as const

/** Submits a review with all its comments, or nothing: the forge accepts them in a single request. */
export async function submitReview(forge: ForgeReach, number: number, review: Review): Promise<void> {
  const { decision, body, expectedHeadSha, comments = [] } = review
  // An approval may be empty. The other decisions need text that isn't only whitespace, or at
  // least one line comment.
  if (decision !== 'approve' && !body.trim() && comments.length === 0) {
    refuse('forge_body_required', 'Write a comment first.')
  }
  const { id: pullRequestId, headRefOid: commitOID, reviews: before } = await readNewest(forge, number)
  // Without `expectedHeadSha` there is no comparison, and the review applies to whatever head was
  // just read. That same commit is sent as `commitOID`, which ties the review to the commit that
  // was compared.
  if (expectedHeadSha && expectedHeadSha !== commitOID) {
    refuse(
      'forge_review_head_changed',
      'The pull request has new commits. Reload it before you send the review.',
    )
  }
  // The decision and the line comments are part of the key, so a review with the same text but
  // another decision isn't taken for a retry.
  const sent = { key: keyOf(forge, number, { decision, body, comments }), before: before.nodes }
  if (findNewOwn(forge, body, takeUnsure(sent), before.nodes)) return
  const input = { pullRequestId, commitOID, event: EVENTS[decision], body, threads: comments }
  try {
    await mutate(forge, 'addPullRequestReview', input)
  } catch (error) {
    // This has to come before `orWhatArrived`, which would rethrow the forge's own message instead
    // of this clearer one.
    if (error instanceof Error && /one pending review/i.test(error.message)) {
      refuse(
        'forge_review_draft_exists',
        'You already have an unfinished review of this pull request. Finish or discard it first.',
      )
    }
    const readAgain = async () => (await readNewest(forge, number)).reviews.nodes
    // The found review isn't needed. Returning normally means that it arrived, and otherwise this
    // throws.
    await orWhatArrived(error, sent, async () => findNewOwn(forge, body, before.nodes, await readAgain()))
  }
}

/**
 * `before` holds the entries read just before sending, and `key` identifies what was said, where
 * and by which account.
 */
type Sent = { key: string; before: readonly Written[] }

/**
 * Comments and reviews that may not have reached the forge, each with those that existed before it was sent.
 * A retry uses these to detect whether the previous attempt succeeded.
 */
const unsure = new Map<string, readonly Written[]>()

/**
 * The same text on pull requests 7 and 8 gives two keys, so an uncertain comment on one doesn't
 * affect the other. A retry must repeat the content exactly to get the same key.
 */
const keyOf = ({ account, repository }: ForgeReach, number: number, said: object) =>
  JSON.stringify([account, repository, number, said])

/**
 * Returns the comments or reviews that existed before this one was sent. If it is a retry, and the previous
 * attempt may have reached the forge, returns those from before that attempt.
 */
function takeUnsure({ key, before }: Sent): readonly Written[] {
  // The entry is used up by a single retry, so that saying the same thing again later on purpose
  // is sent as usual. Callers read the newest entries first, so if that read fails, the entry is
  // still there for the next try.
  const earlier = unsure.get(key)
  unsure.delete(key)
  return earlier ?? before
}

/**
 * After a lost connection, checks whether the comment or review arrived anyway. Sending it again would
 * duplicate it.
 */
async function orWhatArrived<Found>(
  error: unknown,
  { key, before }: Sent,
  find: () => Promise<Found>,
): Promise<NonNullable<Found>> {
  // With other errors, it isn't in doubt whether the request got through, so they are passed on
  // without another read.
  if (!isForgeRefusal(error, 'unreachable', 'timedOut')) throw error
  // A failed second read counts as not found, so the caller gets the original error rather than
  // this one.
  const found = await find().catch(() => undefined)
  if (found) return found
  // Has to happen before the throw, since the next identical call relies on it to compare with the
  // state before this attempt.
  unsure.set(key, before)
  throw error
}

async function readNewest({ query, owner, name }: ForgeReach, number: number) {
  return (await query(NEWEST, { owner, name, number }, NewestSchema)).repository.pullRequest
}

/**
 * The part that comments and reviews have in common, which is enough to recognise one. `author` is
 * null if the account no longer exists, and such an entry never matches.
 */
type Written = { id: string; body: string; author: { login: string } | null }

function findNewOwn<One extends Written>(
  { account }: ForgeReach,
  body: string,
  before: readonly Written[],
  now: readonly One[],
): One | undefined {
  // With ids a and b before, and b and c now, only c is a candidate. It must also be by this
  // account and have the same text.
  const isNew = ({ id }: One) => before.every((one) => one.id !== id)
  return now.find((one) => isNew(one) && one.author?.login === account.login && isSameText(one.body, body))
}

/**
 * Only the first text has its line breaks converted, so the one read from the forge goes there.
 * "Hi\r\nthere\n" from the forge equals "Hi\nthere".
 */
const isSameText = (one: string, other: string) => one.replaceAll('\r\n', '\n').trim() === other.trim()

/**
 * A comment is either in the conversation or on a line of the diff. The alias `conversation` is
 * needed because `pullRequest` is nullable on the first type but not on the second, and GraphQL
 * rejects one response name for both.
 */
const FIND_COMMENT = `query($id: ID!, $owner: String!, $name: String!, $number: Int!) {
  node(id: $id) {
    ... on IssueComment { body viewerCanUpdate conversation: pullRequest { id } }
    ... on PullRequestReviewComment { body viewerCanUpdate pullRequest { id } }
  }
  repository(owner: $owner, name: $name) { pullRequest(number: $number) { id } }
}`
const PlaceSchema = z.object({ id: z.string() })
const FoundCommentSchema = z.object({
  node: z
    .object({
      body: z.string(),
      viewerCanUpdate: z.boolean(),
      conversation: PlaceSchema.nullish(),
      pullRequest: PlaceSchema.nullish(),
    })
    .nullable(),
  repository: z.object({ pullRequest: PlaceSchema }),
})

/**
 * Returns null for comments outside this pull request, since access to this project doesn't imply access to
 * others. Compares the ids of the pull requests instead of their repositories' names, because the remote may
 * still have a former name.
 */
async function findComment({ query, owner, name }: ForgeReach, number: number, id: string) {
  const { node, repository } = await query(FIND_COMMENT, { id, owner, name, number }, FoundCommentSchema)
  // At most one of the two is set, depending on the comment's type. If the node doesn't exist,
  // `place` is undefined and equals no id, so the result is null.
  const place = node?.pullRequest ?? node?.conversation
  return place?.id === repository.pullRequest.id ? node : null
}

/**
 * `expectedBody` is the text that the edit was based on. Only the presence of `threadId` matters
 * here: it marks a comment on the diff.
 */
type Edit = { commentId: string; body: string; expectedBody: string; threadId?: string | undefined }

export async function editComment(forge: ForgeReach, number: number, edit: Edit): Promise<void> {
  const { commentId: id, body, expectedBody, threadId } = edit
  const node = await findComment(forge, number, id)
  // A comment that is missing or in another pull request gets the same answer as one that the user
  // may not edit.
  if (!node?.viewerCanUpdate) refuse('forge_comment_not_editable', "You can't edit this comment.")
  // Has to come before the check of `expectedBody`. If an edit from "a" to "b" succeeded but its
  // answer was lost, the retry finds "b" and is done, whereas the next check would refuse it.
  if (isSameText(node.body, body)) return
  if (!isSameText(node.body, expectedBody)) {
    refuse(
      'forge_comment_changed',
      'This comment has changed in the meantime. Reload the pull request before you edit it.',
    )
  }
  // The forge has a separate mutation for each type of comment, with a different name for the id.
  await (threadId
    ? mutate(forge, 'updatePullRequestReviewComment', { pullRequestReviewCommentId: id, body })
    : mutate(forge, 'updateIssueComment', { id, body }))
}

/**
 * Without `subjectId`, the reaction belongs to the pull request itself. `reacted` is the desired
 * state, not the current one.
 */
type Reaction = { subjectId?: string | undefined; content: string; reacted: boolean }

export async function setReaction(
  forge: ForgeReach,
  number: number,
  { subjectId, content, reacted }: Reaction,
) {
  // The mutation accepts any id, so one from the client is first checked against this pull
  // request.
  if (subjectId !== undefined && !(await findComment(forge, number, subjectId)))
    refuse('forge_comment_unknown', "This comment isn't part of the pull request.")
  const id = subjectId ?? (await findPullRequest(forge, number)).id
  await mutate(forge, reacted ? 'addReaction' : 'removeReaction', { subjectId: id, content })
}
