/*
 * Builds the objects that GraphQL queries read, from the records of people, repositories, pull
 * requests and runs. graphql calls a property that is a function with the arguments of the field,
 * which is how connections receive their page size. Plain values are copied when an object is
 * built, so code that changes a record must build the object afterwards. Repositories and pull
 * requests refer to each other through functions, as building both at once would never end. The
 * state of checks is worked out from the runs whose head_sha is the commit.
 */
import { GraphQLError } from 'graphql'
import { connection } from './connection.ts'
import type { ForgeComment, ForgePerson, ForgePullRequest, ForgeReaction, ForgeRun } from './records.ts'
import type { ForgeRepository } from './repository.ts'

/*
 * Converts the data of the simulated forge to the types of its schema. Expensive fields are functions, which
 * run only if a query asks for them.
 */

const REACTIONS = ['THUMBS_UP', 'THUMBS_DOWN', 'LAUGH', 'HOORAY', 'CONFUSED', 'HEART', 'ROCKET', 'EYES']

/**
 * Also accepts logins that are not in `people`, which become users without a name. The avatar is a
 * square in a colour derived from the login, so it stays the same: `ann` gets the hue (3 * 47 + 97
 * * 83) % 360 = 272. A team login such as `acme/core` has the slug `core`.
 */
export function personObject(login: string, people: readonly ForgePerson[] = []) {
  const known = people.find((person) => person.login === login)
  const hue = (login.length * 47 + login.charCodeAt(0) * 83) % 360
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><path fill="hsl(${hue},45%,55%)" d="M0 0h1v1H0z"/></svg>`
  return {
    __typename: known?.isTeam ? 'Team' : 'User',
    id: `U_${login}`,
    login,
    slug: login.split('/').at(-1),
    combinedSlug: login,
    name: known?.name ?? (known?.isTeam ? login : null),
    avatarUrl: `data:image/svg+xml,${encodeURIComponent(picture)}`,
  }
}

export function repositoryObject(repository: ForgeRepository, people: readonly ForgePerson[]) {
  const { id, name, owner, nameWithOwner, url, methods, viewer, parent } = repository
  const pullRequests = () => repository.pullRequests.map((one) => pullRequestObject(repository, one, people))
  type Wanted = {
    states?: string[]
    headRefName?: string
    baseRefName?: string
    orderBy?: { direction: string }
  }
  const teams = people.filter((person) => person.isTeam)
  // Without a query everybody matches. The search ignores case and looks at the login and name
  // together.
  const matching = (among: readonly ForgePerson[], query?: string | null) =>
    among
      .filter(
        (person) => !query || `${person.login} ${person.name}`.toLowerCase().includes(query.toLowerCase()),
      )
      .map((person) => personObject(person.login, people))
  return {
    id,
    name,
    nameWithOwner,
    parent: parent ? { nameWithOwner: parent } : null,
    url,
    owner: {
      __typename: 'Organization',
      login: owner,
      teams: (wanted: { first: number; query?: string }) => connection(matching(teams, wanted.query))(wanted),
    },
    isPrivate: true,
    viewerPermission: 'ADMIN',
    viewerCanAdminister: true,
    mergeCommitAllowed: methods.includes('MERGE'),
    squashMergeAllowed: methods.includes('SQUASH'),
    rebaseMergeAllowed: methods.includes('REBASE'),
    defaultBranchRef: { name: repository.mainBranch },
    labels: (wanted: { first: number; query?: string }) =>
      connection(repository.labels.filter((label) => !wanted.query || label.name.includes(wanted.query)))(
        wanted,
      ),
    label: ({ name: wanted }: { name: string }) =>
      repository.labels.find((label) => label.name === wanted) ?? null,
    assignableUsers: (wanted: { first: number; query?: string }) =>
      connection(
        matching(
          people.filter(({ isTeam }) => !isTeam),
          wanted.query,
        ),
      )(wanted),
    pullRequest: ({ number }: { number: number }) =>
      pullRequests().find((one) => one.number === number) ?? null,
    pullRequests({ states, headRefName, baseRefName, orderBy, ...page }: Wanted & { first: number }) {
      const wanted = pullRequests().filter(
        (one) =>
          (!states || states.includes(one.state)) &&
          (!headRefName || one.headRefName === headRefName) &&
          (!baseRefName || one.baseRefName === baseRefName),
      )
      // reverse works in place, which leaves the stored records alone because filter has just made
      // a new array. Only the direction of orderBy is used, and the order itself is that of the
      // records.
      return connection(orderBy?.direction === 'DESC' ? wanted.reverse() : wanted)(page)
    },
    viewer,
  }
}

export function pullRequestObject(
  repository: ForgeRepository,
  pullRequest: ForgePullRequest,
  people: readonly ForgePerson[],
) {
  const { viewer, url, rules } = repository
  const person = (login: string | undefined) => (login ? personObject(login, people) : null)
  const files = () => repository.changedFiles(pullRequest)
  const sum = (side: 'additions' | 'deletions') => files().reduce((total, file) => total + file[side], 0)
  const association = (login: string) => (people.some((one) => one.login === login) ? 'MEMBER' : 'NONE')
  // `state` stands before the spread, so a value in the record wins over it. The fields after the
  // spread replace those of the record, such as the author's login by an object.
  const comment = (one: ForgeComment, __typename: string) => ({
    state: 'SUBMITTED',
    ...one,
    __typename,
    author: person(one.author),
    authorAssociation: association(one.author),
    url: `${url}/pull/${pullRequest.number}#${one.id}`,
    viewerDidAuthor: one.author === viewer,
    viewerCanUpdate: one.author === viewer,
    pullRequest: { id: pullRequest.id },
    reactionGroups: reactionGroups(one.reactions, viewer),
  })
  const decision = () => reviewDecision(pullRequest, rules.needsReview)
  const contentAt = (path: string) => repository.read('ls-tree', pullRequest.headOid, '--', path)

  // The first obstacle that applies is the answer, so a conflict hides a missing review, and that
  // hides an outdated base. Pending or failed checks block only if the rules need checks, and
  // otherwise give UNSTABLE. A commit without jobs is not held back by checks at all.
  function mergeStateStatus(): string {
    if (pullRequest.state !== 'OPEN') return 'UNKNOWN'
    // Each look uses up one of the count, which is kept in the repository's rules and therefore
    // shared by its open pull requests. With 2, the first two looks give UNKNOWN and the third
    // gives the real status.
    if (rules.looksUntilKnown) {
      rules.looksUntilKnown -= 1
      return 'UNKNOWN'
    }
    if (!repository.mergedTree(pullRequest)) return 'DIRTY'
    const rollup = checksState(repository, pullRequest.headOid)
    const isUnchecked = rollup !== undefined && rollup !== 'SUCCESS'
    const waitsForReview = decision() === 'REVIEW_REQUIRED' || decision() === 'CHANGES_REQUESTED'
    if (pullRequest.isDraft || (rules.needsReview && waitsForReview) || (rules.needsChecks && isUnchecked))
      return 'BLOCKED'
    if (rules.needsNewestBase && !repository.isAncestor(pullRequest.baseOid, pullRequest.headOid))
      return 'BEHIND'
    return isUnchecked ? 'UNSTABLE' : 'CLEAN'
  }

  return {
    __typename: 'PullRequest',
    id: pullRequest.id,
    number: pullRequest.number,
    title: pullRequest.title,
    body: pullRequest.body,
    state: pullRequest.state,
    isDraft: pullRequest.isDraft,
    isCrossRepository: pullRequest.isCrossRepository,
    headRepository: { nameWithOwner: pullRequest.headRepository ?? repository.nameWithOwner },
    createdAt: pullRequest.createdAt,
    updatedAt: pullRequest.updatedAt,
    closedAt: pullRequest.closedAt,
    mergedAt: pullRequest.mergedAt,
    author: person(pullRequest.author),
    mergedBy: person(pullRequest.mergedBy),
    url: `${url}/pull/${pullRequest.number}`,
    headRefName: pullRequest.head,
    baseRefName: pullRequest.base,
    headRefOid: pullRequest.headOid,
    baseRefOid: pullRequest.baseOid,
    repository: (): object => repositoryObject(repository, people),
    viewerDidAuthor: pullRequest.author === viewer,
    viewerCanUpdate: true,
    viewerCanMergeAsAdmin: true,
    mergeable: () =>
      pullRequest.state !== 'OPEN'
        ? 'UNKNOWN'
        : repository.mergedTree(pullRequest)
          ? 'MERGEABLE'
          : 'CONFLICTING',
    mergeStateStatus,
    isInMergeQueue: pullRequest.isQueued ?? false,
    isMergeQueueEnabled: rules.hasMergeQueue ?? false,
    reviewDecision: decision,
    additions: () => sum('additions'),
    deletions: () => sum('deletions'),
    changedFiles: () => files().length,
    labels: connection(repository.labels.filter(({ name }) => pullRequest.labels.includes(name))),
    reactionGroups: reactionGroups(pullRequest.reactions, viewer),
    reviewRequests: connection(
      pullRequest.requested.map((login) => ({ id: `RR_${login}`, requestedReviewer: person(login) })),
    ),
    comments: connection(pullRequest.comments.map((one) => comment(one, 'IssueComment'))),
    reviews: connection(
      pullRequest.reviews.map((review) => ({
        ...review,
        author: person(review.author),
        authorAssociation: association(review.author),
        authorCanPushToRepository: !repository.readers.includes(review.author),
        url: `${url}/pull/${pullRequest.number}#${review.id}`,
      })),
    ),
    reviewThreads: connection(
      pullRequest.threads.map(({ side, comments, line, ...thread }) => ({
        ...thread,
        line: thread.isOutdated ? null : line,
        originalLine: line,
        diffSide: side,
        comments: connection(comments.map((one) => comment(one, 'PullRequestReviewComment'))),
      })),
    ),
    files: connection(() =>
      files().map((file) => {
        const marked = pullRequest.viewed.get(file.path)
        // The first test spares the ls-tree call for files that were never marked. A marked file
        // whose content has changed since then becomes DISMISSED.
        const isSame = marked === undefined || marked === contentAt(file.path)
        return {
          ...file,
          viewerViewedState: marked === undefined ? 'UNVIEWED' : isSame ? 'VIEWED' : 'DISMISSED',
        }
      }),
    ),
    commits: connection(() => commits(repository, pullRequest, people)),
    statusCheckRollup: () => rollupObject(repository, pullRequest.headOid),
    timelineItems({ itemTypes, ...page }: { itemTypes?: string[]; first: number }) {
      // Puts an underscore between a lower-case and an upper-case letter to get the names used in
      // itemTypes: `ReadyForReviewEvent` becomes `READY_FOR_REVIEW_EVENT`.
      const enumName = (type: string) => type.replace(/(?<=[a-z])(?=[A-Z])/g, '_').toUpperCase()
      const wanted = pullRequest.events.filter(
        (event) => !itemTypes || itemTypes.includes(enumName(event.__typename)),
      )
      const withPeople = wanted.map(({ actor, label, requestedReviewer, ...event }) => ({
        ...event,
        actor: person(actor),
        label: repository.labels.find(({ name }) => name === label),
        requestedReviewer: person(requestedReviewer as string | undefined),
      }))
      return connection(withPeople)(page)
    },
  }
}

/** Returns the pull request or comment with this id. */
export function nodeObject(
  repositories: readonly ForgeRepository[],
  people: readonly ForgePerson[],
  id: string,
) {
  for (const repository of repositories) {
    for (const record of repository.pullRequests) {
      const pullRequest = pullRequestObject(repository, record, people)
      // connection needs a page size and allows at most 100, so the search covers up to 100
      // threads and 100 comments in each list.
      const threads = pullRequest.reviewThreads({ first: 100 }).nodes
      const inThreads = threads.flatMap(({ comments }) => comments({ first: 100 }).nodes)
      const all = [pullRequest, ...pullRequest.comments({ first: 100 }).nodes, ...inThreads]
      const found = all.find((one) => one.id === id)
      if (found) return found
    }
  }
  return null
}

function reviewDecision({ reviews }: ForgePullRequest, isNeeded = false): string | null {
  // A later Map entry replaces an earlier one with the same key, so the last review of each author
  // counts; this relies on reviews being stored in the order of submission. Comments are left out
  // first, so that they do not cancel a decision: CHANGES_REQUESTED, APPROVED and COMMENTED by one
  // author give APPROVED.
  const latest = new Map(
    reviews.filter(({ state }) => state !== 'COMMENTED').map(({ author, state }) => [author, state]),
  )
  const states = [...latest.values()]
  // A single standing request for changes outweighs the approvals of others.
  if (states.includes('CHANGES_REQUESTED')) return 'CHANGES_REQUESTED'
  if (states.includes('APPROVED')) return 'APPROVED'
  return isNeeded ? 'REVIEW_REQUIRED' : null
}

/**
 * Returns a group for each known reaction in a fixed order, even if nobody used it, so the order
 * in which react stores its entries does not show.
 */
function reactionGroups(reactions: readonly ForgeReaction[], viewer: string) {
  return REACTIONS.map((content) => {
    const by = reactions.find((one) => one.content === content)?.by ?? []
    return { content, viewerHasReacted: by.includes(viewer), reactors: { totalCount: by.length } }
  })
}

function commits(repository: ForgeRepository, pullRequest: ForgePullRequest, people: readonly ForgePerson[]) {
  // The range holds the commits of the head that the merge base does not contain.
  const range = `${repository.mergeBase(pullRequest)}..${pullRequest.headOid}`
  // Entries are separated by NUL, because a commit body can contain line breaks. The first four
  // lines of an entry are the id, date, author name and subject, and the rest is the body. The
  // oldest commit comes first.
  const log = repository.read('log', '--reverse', '-z', '--format=%H%n%aI%n%an%n%s%n%b', range)
  return log
    .split('\0')
    .filter(Boolean)
    .map((entry) => {
      const [oid = '', authoredDate, name, messageHeadline, ...body] = entry.split('\n')
      // The log gives only a name, so the author is matched to an account by name. Without a match
      // `user` is null, and the colour of the avatar comes from the name instead.
      const login = people.find((one) => one.name === name)?.login
      const user = login ? personObject(login, people) : null
      const author = { name, email: '', avatarUrl: personObject(login ?? name!).avatarUrl, user }
      return {
        commit: {
          oid,
          abbreviatedOid: oid.slice(0, 7),
          messageHeadline,
          messageBody: body.join('\n').trim(),
          authoredDate,
          url: `${repository.url}/commit/${oid}`,
          author,
          authors: connection([author]),
          statusCheckRollup: () => rollupObject(repository, oid),
        },
      }
    })
}

const runsOf = (repository: ForgeRepository, oid: string): ForgeRun[] =>
  repository.runs.filter((run) => run.head_sha === oid)

/**
 * Sums up the jobs of all runs for a commit, or returns undefined if there are none. One failed or
 * cancelled job decides the result even while others are unfinished: 'failure' with null gives
 * FAILURE, while 'success' with null gives PENDING. Any other outcome counts as a success.
 */
export function checksState(repository: ForgeRepository, oid: string): string | undefined {
  const outcomes = runsOf(repository, oid).flatMap(({ jobs }) => jobs.map(({ conclusion }) => conclusion))
  if (outcomes.length === 0) return undefined
  if (outcomes.some((outcome) => outcome === 'failure' || outcome === 'cancelled')) return 'FAILURE'
  return outcomes.includes(null) ? 'PENDING' : 'SUCCESS'
}

function rollupObject(repository: ForgeRepository, oid: string) {
  const { hidesChecks } = repository.rules
  const extensions = { type: 'FORBIDDEN' }
  const hidden = new GraphQLError('Resource not accessible by personal access token', { extensions })
  // With 'all' the whole field fails. Any other truthy setting still shows the summed-up state but
  // puts the error in place of each check, and graphql reports it for that entry of the list.
  if (hidesChecks === 'all') throw hidden
  const state = checksState(repository, oid)
  if (!state) return null
  // The runs hold lower-case values as in the REST API, so status and conclusion are put in upper
  // case for GraphQL. A job without a conclusion keeps null.
  const contexts = runsOf(repository, oid).flatMap((run) =>
    run.jobs.map((job) => ({
      __typename: 'CheckRun',
      id: `CR_${job.id}`,
      name: job.name,
      status: job.status.toUpperCase(),
      conclusion: job.conclusion?.toUpperCase() ?? null,
      detailsUrl: job.html_url,
      startedAt: job.started_at,
      completedAt: job.completed_at,
      checkSuite: {
        workflowRun: {
          databaseId: run.id,
          event: run.event,
          runNumber: run.run_number,
          workflow: { id: `W_${run.workflow_id}`, name: run.name },
        },
      },
    })),
  )
  return { state, contexts: connection(contexts.map((one) => (hidesChecks ? hidden : one))) }
}
