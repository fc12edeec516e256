/*
 * Turns the forge's answers about pull requests into the records that clients use, both for lists
 * and for a single one. Query texts and schemas come in pairs, such as `SUMMARY` and
 * `SummarySchema`, and must select and expect the same fields. `sourceOf` derives from the
 * repository's settings what clients may offer, and `toSummary` combines that with a parsed answer
 * and with what `ForgeReach` knows about forks and branches. `toListed` builds on `toSummary`, so
 * a change there affects lists and details alike.
 */
import * as z from 'zod'
import {
  IN_MERGE_QUEUE,
  type PrAuthor,
  type PrCapabilities,
  type PrListSummary,
  type PrReaction,
  type PrSource,
  type PrSummary,
} from '../../../renderer/contracts/records/git/pullRequest.ts'
import type { ForgeReach, RemoteRepository } from '../reachForge.ts'

/*
 * The parts of a pull request that several queries share: the query text, a schema for the answer, and the
 * conversion for clients. States are parsed as plain strings, since the forge adds new ones.
 */

export const REACTIONS = [
  'THUMBS_UP',
  'THUMBS_DOWN',
  'LAUGH',
  'HOORAY',
  'CONFUSED',
  'HEART',
  'ROCKET',
  'EYES',
]

/**
 * The shape of a list with cursors. Its query has to include `PAGE`, which selects the `pageInfo`
 * that is required here.
 */
export const page = <Node extends z.ZodType>(node: Node) =>
  z.object({
    nodes: z.array(node),
    pageInfo: z.object({ hasNextPage: z.boolean(), endCursor: z.string().nullable() }),
  })
export const PAGE = 'pageInfo { hasNextPage endCursor }'

export const ACTOR = '__typename login avatarUrl'
const Actor = z
  .object({ __typename: z.string(), login: z.string(), avatarUrl: z.string() })
  .transform(({ __typename: kind, ...actor }): PrAuthor => ({
    ...actor,
    ...(kind === 'Bot' && { isBot: true }),
  }))
  .nullable()
/** The forge returns null for deleted accounts, and shows them as "ghost". */
export const ActorSchema = Actor.transform((actor): PrAuthor => actor ?? { login: 'ghost' })
/**
 * For places where having no actor is a normal answer, such as `mergedBy` before the merge. Gives
 * undefined instead of "ghost", so that callers can leave the field out.
 */
export const ActorOrNoneSchema = Actor.transform((actor): PrAuthor | undefined => actor ?? undefined)

export const REACTION_GROUPS = 'reactionGroups { content viewerHasReacted reactors { totalCount } }'
/**
 * Drops groups without reactions: two groups with counts of 2 and 0 give one entry. A null list
 * becomes an empty one.
 */
export const ReactionGroupsSchema = z
  .array(
    z.object({
      content: z.string(),
      viewerHasReacted: z.boolean(),
      reactors: z.object({ totalCount: z.int() }),
    }),
  )
  .nullable()
  .transform((groups): PrReaction[] =>
    (groups ?? []).flatMap(({ content, viewerHasReacted, reactors: { totalCount } }) =>
      totalCount > 0 ? { content, count: totalCount, viewerReacted: viewerHasReacted } : [],
    ),
  )

export const LABEL = 'name color description'
/**
 * Leaves out the description if it is null or empty.
 */
export const LabelSchema = z
  .object({ name: z.string(), color: z.string(), description: z.string().nullable() })
  .transform(({ description, ...label }) => ({ ...label, ...(description && { description }) }))

/** The repository's settings, which determine the available actions on its pull requests. */
export const REPOSITORY = 'viewerCanAdminister mergeCommitAllowed squashMergeAllowed rebaseMergeAllowed'
export const RepositorySchema = z.object({
  viewerCanAdminister: z.boolean(),
  mergeCommitAllowed: z.boolean(),
  squashMergeAllowed: z.boolean(),
  rebaseMergeAllowed: z.boolean(),
})

/**
 * Describes the repository of a pull request and what clients may offer for it. Of the
 * capabilities, `adminMerge` and `mergeMethods` follow the repository's settings, and the others
 * are constants. If none of the three ways to merge is allowed, `mergeMethods` is empty.
 */
export function sourceOf(
  { account, repository, remote: base, fork }: ForgeReach,
  allowed: z.infer<typeof RepositorySchema>,
): PrSource {
  const capabilities: PrCapabilities = {
    reviewGuides: true,
    reviewDecisions: ['comment', 'approve', 'request-changes'],
    reviewThreads: true,
    reviewDrafts: true,
    reviewRequests: true,
    commentEditing: ['inline', 'conversation'],
    reactions: REACTIONS,
    labels: true,
    viewedFiles: true,
    edit: true,
    draft: true,
    convertToDraft: true,
    updateBranch: true,
    rebaseBranch: true,
    commitDiffs: true,
    adminMerge: allowed.viewerCanAdminister,
    autoMerge: true,
    autoFix: true,
    mergeMethods: [
      ...(allowed.mergeCommitAllowed ? (['merge'] as const) : []),
      ...(allowed.squashMergeAllowed ? (['squash'] as const) : []),
      ...(allowed.rebaseMergeAllowed ? (['rebase'] as const) : []),
    ],
  }
  // The remote of a fork takes precedence over that of the base. The name 'origin' is left out: a
  // fork at 'mine' gives `remote: 'mine'`, while a base at 'origin' without a fork gives no
  // `remote`.
  const remote = fork?.remote ?? base
  return { account, repository, ...(remote !== 'origin' && { remote }), capabilities }
}

/**
 * The alias `head` keeps the newest commit apart from the `commits` list, which the query for
 * details selects next to it. GraphQL rejects one name with different arguments.
 */
export const SUMMARY = `number state isDraft title url headRefOid headRefName baseRefName isCrossRepository headRepository { nameWithOwner }
  viewerDidAuthor updatedAt reviewDecision mergeable mergeStateStatus isInMergeQueue
  head: commits(last: 1) { nodes { commit { statusCheckRollup { state } } } }`

const RollupSchema = z.object({ state: z.string() }).nullable()
/**
 * A plain object, so that `ListedSchema` can spread it too. Keep transforms out of it:
 * `readDetails` parses an already parsed answer with `SummarySchema` a second time.
 */
const summaryFields = {
  number: z.int(),
  state: z.string(),
  isDraft: z.boolean(),
  title: z.string(),
  url: z.string(),
  headRefOid: z.string(),
  headRefName: z.string(),
  baseRefName: z.string(),
  isCrossRepository: z.boolean(),
  headRepository: z.object({ nameWithOwner: z.string() }).nullable(),
  viewerDidAuthor: z.boolean(),
  updatedAt: z.string(),
  reviewDecision: z.string().nullable(),
  mergeable: z.string(),
  mergeStateStatus: z.string(),
  isInMergeQueue: z.boolean(),
  head: z.object({ nodes: z.array(z.object({ commit: z.object({ statusCheckRollup: RollupSchema }) })) }),
}
export const SummarySchema = z.object(summaryFields)
export type Summary = z.infer<typeof SummarySchema>

/**
 * Folds two states into others that clients get anyway. States that aren't listed pass through
 * `toSummary` unchanged.
 */
const CHECKS: Record<string, string> = { ERROR: 'FAILURE', EXPECTED: 'PENDING' }

type HeadOf = Pick<Summary, 'isCrossRepository' | 'headRepository' | 'headRefName'>

/**
 * Whether the branch belongs to someone else. This is false for branches in the user's own fork, although the
 * forge reports them as cross-repository.
 */
export function isFromElsewhere(head: HeadOf, forge: Pick<ForgeReach, 'fork' | 'branches'>): boolean {
  // With a fork, a branch outside it counts as someone else's, even one in the original
  // repository. Without a fork, a cross-repository branch counts unless `branches` places it in
  // the very repository of the head.
  return forge.fork ? !isIn(forge.fork, head) : head.isCrossRepository && !ownFork(head, forge)
}

/**
 * Compares without regard to case, so 'Team/Shop' equals 'team/shop'. If the head repository is
 * null, the left side is undefined, and the result is false.
 */
const isIn = ({ owner, name }: RemoteRepository, { headRepository }: HeadOf) =>
  headRepository?.nameWithOwner.toLowerCase() === `${owner}/${name}`.toLowerCase()

function ownFork(head: HeadOf, { branches }: Pick<ForgeReach, 'branches'>): RemoteRepository | undefined {
  // The name alone isn't enough, since several forks may have a branch of the same name. So the
  // repository must match too.
  const place = branches.get(head.headRefName)
  return place && isIn(place, head) ? place : undefined
}

export function toSummary(answer: Summary, source: PrSource, forge: ForgeReach): PrSummary {
  // What remains in `same` goes to clients as it is. A new field of the summary therefore reaches
  // them unless it is taken out here.
  const {
    headRefOid,
    headRefName: _,
    headRepository: __,
    baseRefName,
    reviewDecision,
    head,
    state,
    isInMergeQueue,
    ...same
  } = answer
  const fork = ownFork(answer, forge)
  const isCrossRepository = isFromElsewhere(answer, forge)
  // Can be true only with a fork. For the fork ada/shop, a head in team/shop is from elsewhere,
  // yet the forge doesn't report it as cross-repository.
  const isInOriginal = isCrossRepository && !answer.isCrossRepository
  // Undefined if there is no commit or no rollup, in which case `checksStatus` is left out.
  const checks = head.nodes[0]?.commit.statusCheckRollup?.state
  // The order matters: keys after `...same` replace the forge's values, such as
  // `isCrossRepository` and `mergeStateStatus`. A draft becomes 'draft' only while it is open, so
  // a closed one becomes 'closed'.
  return {
    ...same,
    isCrossRepository,
    // If the branch is in the original repository, and not in the user's fork, name the remote for the
    // original. Leave it out if the clone only has a remote for the fork.
    ...(isInOriginal && forge.remote !== forge.fork?.remote && { headRemote: forge.remote }),
    state: state === 'OPEN' && same.isDraft ? 'draft' : state.toLowerCase(),
    headSha: headRefOid,
    baseBranch: baseRefName,
    ...(isInMergeQueue && { mergeStateStatus: IN_MERGE_QUEUE }),
    source: fork ? { ...source, remote: fork.remote } : source,
    ...(reviewDecision && { reviewDecision }),
    ...(checks && { checksStatus: CHECKS[checks] ?? checks }),
  }
}

export const LISTED = `${SUMMARY} author { ${ACTOR} } additions deletions labels(first: 20) { nodes { ${LABEL} } }
  reviewRequests(first: 20) { nodes { requestedReviewer { ... on User { login } } } }`

export const ListedSchema = z.object({
  ...summaryFields,
  author: ActorOrNoneSchema,
  additions: z.int(),
  deletions: z.int(),
  labels: z.object({ nodes: z.array(LabelSchema) }).nullable(),
  reviewRequests: z
    .object({
      nodes: z.array(z.object({ requestedReviewer: z.object({ login: z.string().optional() }).nullable() })),
    })
    .nullable(),
})

export function toListed(
  answer: z.infer<typeof ListedSchema>,
  source: PrSource,
  forge: ForgeReach,
): PrListSummary {
  // The rest has just the fields of a `Summary`, which keeps the author and the labels out of what
  // `toSummary` spreads.
  const { author, additions, deletions, labels, reviewRequests, ...summary } = answer
  // `LISTED` asks for the logins of users alone, so a request to a team gives undefined here.
  // `reviewRequested` thus tells whether the account itself was asked, not one of its teams.
  const asked = reviewRequests?.nodes.map(({ requestedReviewer }) => requestedReviewer?.login) ?? []
  return {
    pr: toSummary(summary, source, forge),
    headBranch: answer.headRefName,
    repository: source.repository,
    ...(author && { author }),
    additions,
    deletions,
    labels: labels?.nodes ?? [],
    reviewRequested: source.account !== undefined && asked.includes(source.account.login),
  }
}
