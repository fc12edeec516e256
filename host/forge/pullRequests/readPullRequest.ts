/*
 * Reads a pull request from the forge through GraphQL and turns the answer into the records that
 * clients use. Query texts stand next to zod schemas, and the two must change together: a required
 * field that the query doesn't select makes the parse fail. `readDetails` fetches the first page
 * of several lists in one query and hands each page to `readPages`, which follows the cursors to
 * the end. `readFiles` and `readThreads` have no first page to start from, so `readPages` requests
 * theirs too. Pending reviews and pending thread comments are dropped on the way; `isReviewing`
 * tells whether there was such a review.
 */
import * as z from 'zod'
import type {
  PrCheck,
  PrDetails,
  PrFile,
  PrRequestedReviewer,
  PrReviewThread,
  PrSummary,
  PrTimelineEvent,
} from '../../../renderer/contracts/records/git/pullRequest.ts'
import type { ForgeReach } from '../reachForge.ts'
import {
  ACTOR,
  ActorOrNoneSchema,
  ActorSchema,
  LABEL,
  LabelSchema,
  PAGE,
  page,
  REACTION_GROUPS,
  ReactionGroupsSchema,
  REPOSITORY,
  RepositorySchema,
  sourceOf,
  SUMMARY,
  SummarySchema,
  toSummary,
} from './records.ts'

const MEMBERS = ['OWNER', 'MEMBER', 'COLLABORATOR']
/**
 * Gives an object to spread, so that `isByMember` is absent rather than false: 'MEMBER' gives `{
 * isByMember: true }`, and 'CONTRIBUTOR' gives `{}`.
 */
const membership = (authorAssociation: string) =>
  MEMBERS.includes(authorAssociation) ? { isByMember: true } : {}

export const COMMENT = `id body createdAt url authorAssociation author { ${ACTOR} } ${REACTION_GROUPS}`
/**
 * Matches the fields of `COMMENT`, which conversation comments and thread comments share. A
 * required field that is added here must be added there too, or both reads fail.
 */
export const CommentSchema = z
  .object({
    id: z.string(),
    body: z.string(),
    createdAt: z.string(),
    url: z.string(),
    author: ActorSchema,
    authorAssociation: z.string(),
    reactionGroups: ReactionGroupsSchema,
  })
  .transform(({ reactionGroups: reactions, authorAssociation, ...comment }) => ({
    ...comment,
    ...membership(authorAssociation),
    reactions,
  }))

/**
 * Keeps `state`, because `readDetails` needs it to tell pending reviews from submitted ones. A
 * review without a time of submission gets an empty string, so clients needn't handle null.
 */
const ReviewSchema = z
  .object({
    id: z.string(),
    state: z.string(),
    body: z.string(),
    submittedAt: z.string().nullable(),
    url: z.string(),
    author: ActorSchema,
    authorAssociation: z.string(),
  })
  .transform(({ authorAssociation, ...review }) => ({
    ...review,
    ...membership(authorAssociation),
    submittedAt: review.submittedAt ?? '',
  }))

const GitActor = z.object({
  name: z.string().nullable(),
  avatarUrl: z.string(),
  user: z.object({ login: z.string() }).nullable(),
})
const CommitSchema = z
  .object({
    commit: z.object({
      oid: z.string(),
      abbreviatedOid: z.string(),
      messageHeadline: z.string(),
      messageBody: z.string(),
      authoredDate: z.string(),
      url: z.string(),
      author: GitActor.nullable(),
    }),
  })
  .transform(({ commit: { author, ...commit } }) => {
    // A commit's author may have no account. With `user: null` and the name 'Ada', the login
    // becomes 'Ada'. With neither, the next line leaves the author out.
    const login = author?.user?.login ?? author?.name
    // Spreading null, undefined or an empty string adds no keys, so a missing author or login
    // needs no branch.
    return { ...commit, ...(author && login && { author: { login, avatarUrl: author.avatarUrl } }) }
  })

/** Teams are identified by their full name, `<organisation>/<team>`. */
export const REVIEWER = `__typename ... on User { id login avatarUrl } ... on Bot { id login avatarUrl }
  ... on Team { id combinedSlug teamAvatarUrl: avatarUrl }`
/**
 * Joins users, bots and teams into one shape. The fields are optional since each kind fills only
 * some of them, and a kind for which `REVIEWER` has no fragment arrives with just `__typename`.
 * The result is undefined for such a kind and for null, so callers have to expect that.
 */
export const ReviewerSchema = z
  .object({
    __typename: z.string(),
    id: z.string().optional(),
    login: z.string().optional(),
    combinedSlug: z.string().optional(),
    avatarUrl: z.string().optional(),
    teamAvatarUrl: z.string().nullish(),
  })
  .nullable()
  .transform((reviewer): (PrRequestedReviewer & { kind: string }) | undefined => {
    // A team has no login, so its slug takes that place, such as 'team/bakers'.
    const login = reviewer?.login ?? reviewer?.combinedSlug
    if (!reviewer?.id || !login) return undefined
    const { id, __typename: kind } = reviewer
    const avatarUrl = reviewer.avatarUrl ?? reviewer.teamAvatarUrl
    return { kind, id, login, ...(avatarUrl && { avatarUrl }) }
  })
export const RequestSchema = z.object({ requestedReviewer: ReviewerSchema })

/** Maps the forge's event types to ours, with the additional fields to query. */
const EVENTS: Record<string, [kind: PrTimelineEvent['kind'], fields?: string]> = {
  ClosedEvent: ['closed'],
  ReopenedEvent: ['reopened'],
  MergedEvent: ['merged'],
  ReadyForReviewEvent: ['ready'],
  ConvertToDraftEvent: ['draft'],
  LabeledEvent: ['labeled', `label { ${LABEL} }`],
  UnlabeledEvent: ['unlabeled', `label { ${LABEL} }`],
  ReviewRequestedEvent: ['review-requested', `requestedReviewer { ${REVIEWER} }`],
  ReviewRequestRemovedEvent: ['review-request-removed', `requestedReviewer { ${REVIEWER} }`],
  HeadRefForcePushedEvent: ['force-pushed', 'beforeCommit { oid } afterCommit { oid }'],
  BaseRefChangedEvent: ['base-changed', 'previousRefName currentRefName'],
  RenamedTitleEvent: ['renamed', 'previousTitle currentTitle'],
}
/**
 * One inline fragment for each event type. Types without additional fields get an empty string,
 * not the text 'undefined'.
 */
const EVENT = Object.entries(EVENTS)
  .map(([type, [, fields = '']]) => `... on ${type} { id createdAt actor { ${ACTOR} } ${fields} }`)
  .join(' ')
/**
 * The timeline's filter takes enum names, which are derived from the type names:
 * `HeadRefForcePushedEvent` gives `HEAD_REF_FORCE_PUSHED_EVENT`. The underscores go in first,
 * because the expression finds the words by their change of case, which upper case would erase.
 */
const EVENT_TYPES = Object.keys(EVENTS).map((type) =>
  type.replaceAll(/(?<=[a-z])(?=[A-Z])/g, '_').toUpperCase(),
)
/**
 * Serves the fragments of `EVENT` together, so the fields that belong to particular types are
 * optional.
 */
const EventSchema = z
  .object({
    __typename: z.string(),
    id: z.string(),
    createdAt: z.string(),
    actor: ActorOrNoneSchema,
    label: LabelSchema.optional(),
    requestedReviewer: ReviewerSchema.optional(),
    beforeCommit: z.object({ oid: z.string() }).nullish(),
    afterCommit: z.object({ oid: z.string() }).nullish(),
    previousRefName: z.string().optional(),
    currentRefName: z.string().optional(),
    previousTitle: z.string().optional(),
    currentTitle: z.string().optional(),
  })
  .transform((event): PrTimelineEvent => {
    const { id, createdAt, actor, label, requestedReviewer: reviewer } = event
    // The three sources don't compete, since each type in `EVENTS` queries at most one of these
    // pairs. A change of base from 'main' to 'next' has no commits, so `previousRefName` gives
    // `fromRef: 'main'`, and `currentRefName` gives `toRef: 'next'`.
    const fromRef = event.beforeCommit?.oid ?? event.previousRefName ?? event.previousTitle
    const toRef = event.afterCommit?.oid ?? event.currentRefName ?? event.currentTitle
    // A type that `EVENTS` doesn't have becomes 'system' instead of failing the whole read. Absent
    // parts are left out rather than set to undefined.
    return {
      id,
      kind: EVENTS[event.__typename]?.[0] ?? 'system',
      createdAt,
      ...(actor && { actor }),
      ...(label && { label }),
      ...(reviewer && { reviewer }),
      ...(fromRef && { fromRef }),
      ...(toRef && { toRef }),
    }
  })

const CHECK = `__typename
  ... on CheckRun { name status conclusion detailsUrl startedAt completedAt
    checkSuite { workflowRun { event runNumber workflow { id name } } } }
  ... on StatusContext { context state targetUrl createdAt }`
const RunSchema = z.object({
  event: z.string(),
  runNumber: z.int(),
  workflow: z.object({ id: z.string(), name: z.string() }),
})
/**
 * Carries the workflow run along for `withoutReplaced`, which compares the runs and then removes
 * them.
 */
type ReadCheck = PrCheck & { run?: z.infer<typeof RunSchema> | undefined }
/**
 * The two shapes are told apart by their required keys: a status context has no `name`, so the
 * first schema rejects it and zod takes the second.
 */
const CheckSchema = z
  .union([
    z.object({
      name: z.string(),
      status: z.string(),
      conclusion: z.string().nullable(),
      detailsUrl: z.string().nullable(),
      startedAt: z.string().nullable(),
      completedAt: z.string().nullable(),
      checkSuite: z.object({ workflowRun: RunSchema.nullable() }).nullable(),
    }),
    z.object({
      context: z.string(),
      state: z.string(),
      targetUrl: z.string().nullable(),
      createdAt: z.string(),
    }),
  ])
  .transform((check): ReadCheck => {
    // Fills what a status context doesn't have, so that both kinds of check give the same keys,
    // with empty strings instead of null. It must be spread first, or it would overwrite the
    // `url`.
    const nothing = { conclusion: '', url: '', workflowName: '', startedAt: '', completedAt: '' }
    if ('context' in check) {
      return { ...nothing, name: check.context, state: check.state, url: check.targetUrl ?? '' }
    }
    // Undefined without a check suite, and null without a workflow run. The spread below drops
    // both.
    const run = check.checkSuite?.workflowRun
    return {
      ...(run && { run }),
      name: check.name,
      state: check.status,
      conclusion: check.conclusion ?? '',
      url: check.detailsUrl ?? '',
      workflowName: run?.workflow.name ?? '',
      startedAt: check.startedAt ?? '',
      completedAt: check.completedAt ?? '',
    }
  })

/**
 * Drops checks of earlier runs. The forge still lists these when a workflow runs again on the same commit,
 * for example after a change of title. Several jobs of the newest run may share a name, and all are kept.
 */
function withoutReplaced(checks: readonly ReadCheck[]): PrCheck[] {
  // The event is a part of the key, so runs of one workflow for a push and for a pull request
  // don't replace each other. JSON keeps the parts apart, whatever characters a name contains.
  const keyOf = ({ name, run }: ReadCheck) => JSON.stringify([run?.workflow.id, run?.event, name])
  // Holds the highest run number for each key. If 'build' ran as number 7 and again as 8, the map
  // holds 8, and the check of run 7 is dropped. Checks without a run count as 0 on both sides of
  // the comparison, so they stay.
  const newest = new Map<string, number>()
  for (const check of checks)
    newest.set(keyOf(check), Math.max(newest.get(keyOf(check)) ?? 0, check.run?.runNumber ?? 0))
  // Takes `run` off the result, but hands it to `keyOf` again, since the key depends on it.
  return checks.flatMap(({ run, ...check }) =>
    (run?.runNumber ?? 0) === newest.get(keyOf({ ...check, run })) ? [check] : [],
  )
}

/**
 * Drops comments of a review that the user hasn't submitted yet. The forge includes them for their author.
 */
const SubmittedSchema = z
  .object({ nodes: z.array(z.object({ state: z.string() }).and(CommentSchema)) })
  .transform(({ nodes: all }) =>
    all.flatMap(({ state, ...comment }) => (state === 'PENDING' ? [] : [comment])),
  )

/** The paginated lists of a pull request. */
const LISTS = {
  comments: { field: 'comments(first: 100, after: $after)', nodes: COMMENT, schema: CommentSchema },
  reviews: {
    field: 'reviews(first: 100, after: $after)',
    nodes: `id state body submittedAt url authorAssociation author { ${ACTOR} }`,
    schema: ReviewSchema,
  },
  commits: {
    field: 'commits(first: 100, after: $after)',
    nodes: `commit { oid abbreviatedOid messageHeadline messageBody authoredDate url
      author { name avatarUrl user { login } } }`,
    schema: CommitSchema,
  },
  timelineItems: {
    field: `timelineItems(first: 100, after: $after, itemTypes: [${EVENT_TYPES.join(' ')}])`,
    nodes: `__typename ${EVENT}`,
    schema: EventSchema,
  },
  files: {
    field: 'files(first: 100, after: $after)',
    nodes: 'path additions deletions',
    schema: z.object({ path: z.string(), additions: z.int(), deletions: z.int() }),
  },
  reviewThreads: {
    field: 'reviewThreads(first: 50, after: $after)',
    nodes: `id isResolved isOutdated path line originalLine diffSide comments(first: 100) { nodes { state ${COMMENT} } }`,
    schema: z
      .object({
        id: z.string(),
        isResolved: z.boolean(),
        isOutdated: z.boolean(),
        path: z.string(),
        line: z.int().nullable(),
        originalLine: z.int().nullable(),
        diffSide: z.enum(['LEFT', 'RIGHT']),
        comments: SubmittedSchema,
      })
      .transform(({ diffSide: side, line, originalLine, ...thread }): PrReviewThread => {
        // A thread may have lost its current line: `line: null` with `originalLine: 12` gives 12.
        // If both are null, `line` is left out.
        const known = line ?? originalLine
        return { ...thread, side, ...(known !== null && { line: known }) }
      }),
  },
} as const
type ListName = keyof typeof LISTS
/**
 * What a list's schema gives after its transform, not what the forge sends.
 */
type NodeOf<Name extends ListName> = z.output<(typeof LISTS)[Name]['schema']>

/**
 * Ends the paging at once: `readPages` sees no next page and makes no request.
 */
const NOTHING = { nodes: [], pageInfo: { hasNextPage: false, endCursor: null } }

/**
 * The checks of the newest commit. They aren't a part of `LISTS`, because they are nested more deeply than
 * the other lists of a pull request. If the token may not read checks, the forge returns null for each.
 */
const CHECKS = {
  name: 'checks',
  field: `checks: commits(last: 1) { nodes { commit { statusCheckRollup {
    contexts(first: 100, after: $after) { ${PAGE} nodes { ${CHECK} } } } } } }`,
  schema: z
    .object({
      nodes: z.array(
        z.object({
          commit: z.object({
            statusCheckRollup: z.object({ contexts: page(CheckSchema.nullable()) }).nullable(),
          }),
        }),
      ),
    })
    .transform(({ nodes: [newest] }) => newest?.commit.statusCheckRollup?.contexts ?? NOTHING),
}

/**
 * The alias is the name of the list, because `readPages` looks up the answer under that name.
 */
const select = (name: ListName) => `${name}: ${LISTS[name].field} { ${PAGE} nodes { ${LISTS[name].nodes} } }`

/**
 * The lists share one `$after`, which works only because `readDetails` passes null, so that each
 * starts at its beginning. Later pages have cursors of their own, and so need a query for each
 * list.
 */
const DETAILS = `query($owner: String!, $name: String!, $number: Int!, $after: String) {
  repository(owner: $owner, name: $name) {
    ${REPOSITORY}
    pullRequest(number: $number) {
      ${SUMMARY} body createdAt mergedAt closedAt additions deletions changedFiles ${REACTION_GROUPS}
      author { ${ACTOR} } mergedBy { ${ACTOR} }
      labels(first: 100) { nodes { ${LABEL} } }
      reviewRequests(first: 100) { nodes { requestedReviewer { ${REVIEWER} } } }
      ${select('comments')} ${select('reviews')} ${select('commits')} ${select('timelineItems')}
      ${CHECKS.field}
    }
  }
}`
/**
 * For lists that are read up to a fixed number, without further pages.
 */
const nodes = <Node extends z.ZodType>(node: Node) => z.object({ nodes: z.array(node) })
/**
 * Extends the summary, so that one answer serves both `PrDetails` and `PrSummary`.
 */
const DetailsSchema = z.object({
  repository: RepositorySchema.extend({
    pullRequest: SummarySchema.extend({
      body: z.string(),
      createdAt: z.string(),
      mergedAt: z.string().nullable(),
      closedAt: z.string().nullable(),
      additions: z.int(),
      deletions: z.int(),
      changedFiles: z.int(),
      reactionGroups: ReactionGroupsSchema,
      author: ActorOrNoneSchema,
      mergedBy: ActorOrNoneSchema,
      labels: nodes(LabelSchema).nullable(),
      reviewRequests: nodes(RequestSchema).nullable(),
      comments: page(CommentSchema),
      reviews: page(ReviewSchema),
      commits: page(CommitSchema),
      timelineItems: page(EventSchema),
      checks: CHECKS.schema,
    }),
  }),
})

export async function readDetails(
  forge: ForgeReach,
  number: number,
): Promise<{ details: PrDetails; pr: PrSummary; isReviewing: boolean }> {
  const { owner, name } = forge
  const { repository } = await forge.query(DETAILS, { owner, name, number, after: null }, DetailsSchema)
  const { pullRequest: read } = repository
  const source = sourceOf(forge, repository)
  // Each list continues from its own cursor, so they can be read in parallel. A list that fits on
  // its first page costs no further request. If one read fails, the whole call fails, rather than
  // returning a shortened list.
  const [comments, reviews, commits, timeline, checks] = await Promise.all([
    readOn(forge, number, 'comments', read.comments),
    readOn(forge, number, 'reviews', read.reviews),
    readOn(forge, number, 'commits', read.commits),
    readOn(forge, number, 'timelineItems', read.timelineItems),
    readPages(forge, number, CHECKS, read.checks),
  ])
  const { author, mergedBy, mergedAt, closedAt, createdAt } = read
  // The queried event types don't include the opening, so it is made from the pull request itself.
  // Its id comes from the number, and thus stays the same on each read.
  const opened: PrTimelineEvent = {
    id: `opened-${number}`,
    kind: 'opened',
    createdAt,
    ...(author && { actor: author }),
  }
  const details: PrDetails = {
    number,
    title: read.title,
    body: read.body,
    source,
    baseBranch: read.baseRefName,
    headBranch: read.headRefName,
    additions: read.additions,
    deletions: read.deletions,
    changedFiles: read.changedFiles,
    createdAt,
    ...(mergedAt && { mergedAt }),
    ...(closedAt && { closedAt }),
    ...(author && { author }),
    ...(mergedBy && { mergedBy }),
    commits,
    comments,
    // Leave out pending reviews: only their author sees them, and can't submit them in our clients.
    reviews: reviews.filter(({ state }) => state !== 'PENDING'),
    checks: withoutReplaced(checks.filter((check) => check !== null)),
    labels: read.labels?.nodes ?? [],
    requestedReviewers: (read.reviewRequests?.nodes ?? []).flatMap(({ requestedReviewer }) => {
      // `ReviewerSchema` gives undefined if there is no usable reviewer. The empty array makes
      // `flatMap` skip the request.
      if (!requestedReviewer) return []
      const { kind: _, ...reviewer } = requestedReviewer
      return reviewer
    }),
    reactions: read.reactionGroups,
    timeline: [opened, ...timeline],
  }
  // Looks at the reviews before the filter above, since the details no longer contain the pending
  // ones.
  const isReviewing = reviews.some(({ state }) => state === 'PENDING')
  // Parsing again strips the fields that `SummarySchema` doesn't have. Without this, `toSummary`
  // would copy the body and the lists into the summary, as it spreads what it doesn't take out.
  // Parsing twice works because the fields of the summary have no transforms.
  return { details, pr: toSummary(SummarySchema.parse(read), source, forge), isReviewing }
}

export const readFiles = (forge: ForgeReach, number: number): Promise<PrFile[]> =>
  readOn(forge, number, 'files')
export async function readThreads(forge: ForgeReach, number: number): Promise<PrReviewThread[]> {
  const threads = await readOn(forge, number, 'reviewThreads')
  // A thread whose comments are all pending is empty by now, as `SubmittedSchema` has removed
  // them.
  return threads.filter(({ comments }) => comments.length > 0)
}

/**
 * Reads one of the `LISTS`, continuing after the given first page or starting at the beginning.
 */
function readOn<Name extends ListName>(
  forge: ForgeReach,
  number: number,
  name: Name,
  first?: Page<NodeOf<Name>>,
): Promise<NodeOf<Name>[]> {
  // TypeScript can't relate the schema of a generic `Name` to `NodeOf<Name>`, so the cast states
  // it. The answer is still parsed with the list's own schema.
  const schema = page(LISTS[name].schema) as unknown as z.ZodType<Page<NodeOf<Name>>>
  return readPages(forge, number, { name, field: select(name), schema }, first)
}

type Page<Node> = { nodes: Node[]; pageInfo: { hasNextPage: boolean; endCursor: string | null } }
/**
 * The `field` has to answer under the key `name`, if need be through an alias, as `checks` does.
 * It must also use `$after`, or the cursor would have no effect.
 */
type List<Node> = { name: string; field: string; schema: z.ZodType<Page<Node>> }

/** Reads the remaining pages of a list, and returns them together with the first. */
async function readPages<Node>(
  { query, owner, name: repository }: ForgeReach,
  number: number,
  { name, field, schema }: List<Node>,
  first?: Page<Node>,
): Promise<Node[]> {
  const text = `query($owner: String!, $name: String!, $number: Int!, $after: String) {
    repository(owner: $owner, name: $name) { pullRequest(number: $number) { ${field} } }
  }`
  const answerSchema = z.object({ repository: z.object({ pullRequest: z.object({ [name]: schema }) }) })
  // A copy, so that adding nodes doesn't change the caller's page.
  const all = [...(first?.nodes ?? [])]
  // Without a first page, this claims that one follows, so the loop runs at least once and starts
  // with a null cursor.
  let next = first?.pageInfo ?? { hasNextPage: true, endCursor: null }
  // Reads one page after the other, since each cursor comes from the page before. With 250
  // comments, the first page holds 100, and the loop runs twice, for 100 and 50.
  while (next.hasNextPage) {
    const answer = await query(text, { owner, name: repository, number, after: next.endCursor }, answerSchema)
    // The key is computed, so TypeScript takes the list for possibly missing, but the schema has
    // already required it.
    const read = answer.repository.pullRequest[name]!
    all.push(...read.nodes)
    next = read.pageInfo
  }
  return all
}
