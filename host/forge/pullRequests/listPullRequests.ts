import * as z from 'zod'
import type { PrListSummary, PrSummary } from '../../../renderer/contracts/records/git/pullRequest.ts'
import { readPushedNames } from '../pushedNames.ts'
import type { ForgeReach } from '../reachForge.ts'
import { leaveOutNamesakes } from './leaveOutNamesakes.ts'
import {
  LISTED,
  ListedSchema,
  PAGE,
  page,
  REPOSITORY,
  RepositorySchema,
  sourceOf,
  toListed,
} from './records.ts'

type Wanted = {
  /** Lists all states if omitted. */
  states?: ('OPEN' | 'CLOSED' | 'MERGED')[] | undefined
  branch?: string | undefined
  /**
   * Reads only the first page, because the forge limits requests. Clients that poll look up missing
   * pull requests by their branch.
   */
  isPoll?: boolean
}

/** All open pull requests are relevant. Of the closed ones, users only look for recent ones again. */
const MAX_PAGES = { open: 10, others: 2 }

const LIST = `query($owner: String!, $name: String!, $states: [PullRequestState!], $branch: String, $after: String) {
  repository(owner: $owner, name: $name) {
    ${REPOSITORY}
    pullRequests(
      first: 50, after: $after, states: $states, headRefName: $branch, orderBy: { field: UPDATED_AT, direction: DESC }
    ) { ${PAGE} nodes { ${LISTED} } }
  }
}`
const ListSchema = z.object({ repository: RepositorySchema.extend({ pullRequests: page(ListedSchema) }) })

type List = z.infer<typeof ListSchema>

/** Lists pull requests, most recently updated first. */
export async function listPullRequests(
  forge: ForgeReach,
  { states, branch, isPoll = false }: Wanted,
): Promise<{ listed: PrListSummary[]; hasMore: boolean }> {
  const { owner, name } = forge
  const listed: PrListSummary[] = []
  const isOpenOnly = states?.length === 1 && states[0] === 'OPEN'
  let after: string | null = null
  const most = isPoll ? 1 : isOpenOnly ? MAX_PAGES.open : MAX_PAGES.others
  for (let pages = most; pages > 0; pages -= 1) {
    const answer: List = await forge.query(LIST, { owner, name, states, branch, after }, ListSchema)
    const { repository } = answer
    const source = sourceOf(forge, repository)
    listed.push(...repository.pullRequests.nodes.map((one) => toListed(one, source, forge)))
    const { hasNextPage, endCursor } = repository.pullRequests.pageInfo
    if (!hasNextPage) return { listed, hasMore: false }
    after = endCursor
  }
  return { listed, hasMore: true }
}

/** `place` is the repository in which the pull request was found. */
type FoundForBranch = { pr: PrSummary | undefined; listed: PrListSummary[]; place: ForgeReach }

/**
 * Finds the pull request of a local branch. For a fork, also searches the repository that it was forked from.
 */
export async function findForBranch(forge: ForgeReach, branch: string): Promise<FoundForBranch> {
  const theirs = (await readPushedNames(forge.folder)).get(branch) ?? branch
  const find = async (place: ForgeReach): Promise<FoundForBranch> => {
    const { listed } = await listPullRequests(place, { branch: theirs, isPoll: true })
    const own = byBranch(await leaveOutNamesakes(forge.folder, listed))
    return { pr: new Map(Object.entries(own)).get(theirs), listed, place }
  }
  const found = await find(forge)
  if (found.pr && isOpen(found.pr)) return found
  // Ignore errors, because not everyone who can see the fork can see the original.
  const parent = await forge.findParent().catch(() => undefined)
  const above = parent && (await find(parent).catch(() => undefined))
  return above?.pr && (!found.pr || isOpen(above.pr)) ? above : found
}

export const isOpen = ({ state }: PrSummary) => state === 'open' || state === 'draft'

/** Selects one pull request for each branch of this repository, preferring open ones. */
export function byBranch(
  listed: readonly PrListSummary[],
  pushedNames: ReadonlyMap<string, string> = new Map(),
): Record<string, PrSummary> {
  const own = listed.filter(({ pr }) => !pr.isCrossRepository)
  const inOrder = [
    ...own.filter(({ pr }) => !isOpen(pr)).reverse(),
    ...own.filter(({ pr }) => isOpen(pr)).reverse(),
  ]
  const found = new Map(inOrder.map(({ headBranch, pr }) => [headBranch, pr]))
  for (const [branch, theirs] of pushedNames) {
    const pr = found.get(theirs)
    if (pr) found.set(branch, pr)
  }
  return Object.fromEntries(found)
}
