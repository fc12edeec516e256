/*
 * Reads and changes the labels and reviewers of a pull request. The lists say whether they were
 * cut off, so that clients can tell a partial list from a full one. Changes come as additions and
 * removals and are turned into the ids that the forge's mutations expect: labels are looked up by
 * name, while reviewers already come with their ids and are merged with the current requests.
 */
import * as z from 'zod'
import type { PrLabel } from '../../../renderer/contracts/records/git/pullRequest.ts'
import { type ForgeReach, refuse } from '../reachForge.ts'
import { findPullRequest, mutate } from './changePullRequest.ts'
import { RequestSchema, REVIEWER } from './readPullRequest.ts'
import { LABEL, LabelSchema, PAGE, page } from './records.ts'

const LABELS = `query($owner: String!, $name: String!, $after: String) { repository(owner: $owner, name: $name) {
  labels(first: 100, after: $after, orderBy: { field: NAME, direction: ASC }) { ${PAGE} nodes { ${LABEL} } }
} }`
const LabelsSchema = z.object({ repository: z.object({ labels: page(LabelSchema) }) })

/**
 * Checked after each page of 100, so at most 20 pages are read.
 */
const MOST_LABELS = 2000

export async function listLabels({
  query,
  owner,
  name,
}: ForgeReach): Promise<{ labels: PrLabel[]; truncated: boolean }> {
  const labels: PrLabel[] = []
  // A null cursor asks for the first page. The loop has no condition of its own and ends only
  // through the return below.
  for (let after: string | null = null; ;) {
    const answer: z.infer<typeof LabelsSchema> = await query(LABELS, { owner, name, after }, LabelsSchema)
    const { nodes, pageInfo } = answer.repository.labels
    labels.push(...nodes)
    after = pageInfo.endCursor
    // `truncated` depends on the forge having more, not on the count: a repository with exactly
    // 2000 labels gives a complete list.
    if (!pageInfo.hasNextPage || labels.length >= MOST_LABELS)
      return { labels, truncated: pageInfo.hasNextPage }
  }
}

/**
 * Labels in neither list stay as they are. With a name in both lists, the removal wins because it
 * runs last.
 */
export async function setLabels(
  forge: ForgeReach,
  number: number,
  { add, remove }: { add: readonly string[]; remove: readonly string[] },
): Promise<void> {
  // Without duplicates, each name has one position, which `idOf` later uses to find its alias in
  // the answer.
  const names = [...new Set([...add, ...remove])]
  if (names.length === 0) return
  const { id: labelableId } = await findPullRequest(forge, number)
  // Pass the names as variables, since they may contain any characters.
  const variables = Object.fromEntries(names.map((label, index) => [`l${index}`, label]))
  const declared = names.map((_, index) => `$l${index}: String!`).join(' ')
  // Asks for all labels in one request. For "bug" and "ui", this gives `l0: label(name: $l0) { id
  // } l1: label(name: $l1) { id }`, with the names themselves in `variables`.
  const asked = names.map((_, index) => `l${index}: label(name: $l${index}) { id }`).join(' ')
  const query = `query($owner: String!, $name: String! ${declared}) { repository(owner: $owner, name: $name) { ${asked} } }`
  // The forge answers null for a label that doesn't exist, which `idOf` turns into a refusal.
  const schema = z.object({ repository: z.record(z.string(), z.object({ id: z.string() }).nullable()) })
  const { owner, name } = forge
  const { repository } = await forge.query(query, { owner, name, ...variables }, schema)
  const idOf = (label: string) =>
    repository[`l${names.indexOf(label)}`]?.id ??
    refuse('forge_label_unknown', 'This label no longer exists in the repository.')
  // Both lists are resolved before the first mutation, so an unknown name stops the call while
  // nothing has changed yet.
  const [added, removed] = [add.map(idOf), remove.map(idOf)]
  if (added.length > 0) await mutate(forge, 'addLabelsToLabelable', { labelableId, labelIds: added })
  if (removed.length > 0) await mutate(forge, 'removeLabelsFromLabelable', { labelableId, labelIds: removed })
}

const CANDIDATES = `query($owner: String!, $name: String!, $query: String) { repository(owner: $owner, name: $name) {
  assignableUsers(first: 30, query: $query) { ${PAGE} nodes { __typename id login name avatarUrl } }
} }`
const CandidatesSchema = z.object({
  repository: z.object({
    assignableUsers: page(
      z.object({ id: z.string(), login: z.string(), name: z.string().nullable(), avatarUrl: z.string() }),
    ),
  }),
})
/**
 * Only organizations have teams. For a repository owned by a user, the fragment doesn't apply and
 * `teams` is absent, hence optional in the schema.
 */
const TEAMS = `query($owner: String!, $name: String!, $query: String) { repository(owner: $owner, name: $name) {
  owner { ... on Organization { teams(first: 20, query: $query) { ${PAGE} nodes { id combinedSlug name } } } }
} }`
const TeamsSchema = z.object({
  repository: z.object({
    owner: z.object({
      teams: page(z.object({ id: z.string(), combinedSlug: z.string(), name: z.string() })).optional(),
    }),
  }),
})

/** Lists people, then teams. Teams are omitted if the account may not see them. */
export async function listReviewers({ query, owner, name }: ForgeReach, text: string | undefined) {
  const variables = { owner, name, query: text }
  // Only the query for teams may fail. Without the people there is no useful list, so that error
  // reaches the caller.
  const [people, teams] = await Promise.all([
    query(CANDIDATES, variables, CandidatesSchema),
    query(TEAMS, variables, TeamsSchema).catch(() => undefined),
  ])
  const { nodes, pageInfo } = people.repository.assignableUsers
  const found = teams?.repository.owner.teams
  // Gives people and teams one shape: a team's `combinedSlug` becomes its `login`, and a person
  // without a full name gets no `name` at all. The list counts as truncated if either part was cut
  // off.
  return {
    reviewers: [
      ...nodes.map(({ name: fullName, ...person }) => ({ ...person, ...(fullName && { name: fullName }) })),
      ...(found?.nodes ?? []).map(({ combinedSlug: login, ...team }) => ({ ...team, login, team: true })),
    ],
    truncated: pageInfo.hasNextPage || found?.pageInfo.hasNextPage === true,
  }
}

const REQUESTS = `query($owner: String!, $name: String!, $number: Int!) { repository(owner: $owner, name: $name) {
  pullRequest(number: $number) { id reviewRequests(first: 100) { nodes { requestedReviewer { ${REVIEWER} } } } }
} }`
const RequestsSchema = z.object({
  repository: z.object({
    pullRequest: z.object({
      id: z.string(),
      reviewRequests: z.object({ nodes: z.array(RequestSchema) }).nullable(),
    }),
  }),
})

/**
 * `team` decides whether the id is sent among the teams or the users, since the mutation takes
 * them separately.
 */
type Reviewer = { id: string; team?: boolean | undefined }

/**
 * Adds and removes reviewers. The forge can only remove one by replacing the whole list, so the
 * remaining ones are sent along. Additions use `union` instead, since replacing the list would drop
 * teams that the account can't see.
 */
export async function requestReviewers(
  forge: ForgeReach,
  number: number,
  { add, remove }: { add: readonly Reviewer[]; remove: readonly Reviewer[] },
): Promise<void> {
  const { owner, name } = forge
  const { pullRequest } = (await forge.query(REQUESTS, { owner, name, number }, RequestsSchema)).repository
  // Drops requests whose reviewer is null, since there is no id that could be sent back.
  const held = (pullRequest.reviewRequests?.nodes ?? []).flatMap(
    ({ requestedReviewer }) => requestedReviewer ?? [],
  )
  const kept = held.filter(({ id }) => !remove.some((one) => one.id === id))
  const added = add.map(({ id, team }) => ({ id, kind: team ? 'Team' : 'User' }))
  // If u1, u2 and team t1 are held, removing u1 and adding u3 gives the users u2 and u3 and the
  // team t1.
  const idsOf = (kind: string) => [...kept, ...added].filter((one) => one.kind === kind).map(({ id }) => id)
  const ids = { userIds: idsOf('User'), teamIds: idsOf('Team') }
  // Older GitHub Enterprise servers don't know `botIds`, so only send it if there are bots.
  const bots = held.some(({ kind }) => kind === 'Bot') && { botIds: idsOf('Bot') }
  // `union` is true only if nothing is removed. Otherwise these lists replace the current ones, so
  // they must include everyone who stays. As `bots` looks at `held` and not at `kept`, removing
  // the last bot still sends an empty `botIds`.
  const input = { pullRequestId: pullRequest.id, ...ids, ...bots, union: remove.length === 0 }
  await mutate(forge, 'requestReviews', input)
}
