import * as z from 'zod'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import type { ProcedurePayload } from '../../../renderer/contracts/procedures/catalogue.ts'
import type { PrSummary } from '../../../renderer/contracts/records/git/pullRequest.ts'
import { checkRef } from '../../git/checkNames.ts'
import type { HostContext } from '../../hostContext.ts'
import {
  isFromElsewhere,
  REPOSITORY,
  RepositorySchema,
  sourceOf,
  SUMMARY,
  SummarySchema,
  toSummary,
} from './records.ts'
import { readPushedNames } from '../pushedNames.ts'
import { type ForgeReach, type ForgeRequest, reachForge, refuse } from '../reachForge.ts'

const FIND = `query($owner: String!, $name: String!, $head: String!, $base: String!) {
  repository(owner: $owner, name: $name) {
    id ${REPOSITORY}
    all: pullRequests(first: 1) { totalCount }
    pullRequests(headRefName: $head, baseRefName: $base, states: OPEN, first: 20) { nodes { ${SUMMARY} } }
  }
}`
const FoundSchema = z.object({
  repository: RepositorySchema.extend({
    id: z.string(),
    all: z.object({ totalCount: z.number() }),
    pullRequests: z.object({ nodes: z.array(SummarySchema) }),
  }),
})

const CREATE = `mutation($input: CreatePullRequestInput!) {
  createPullRequest(input: $input) { pullRequest { ${SUMMARY} } }
}`
const CreatedSchema = z.object({ createPullRequest: z.object({ pullRequest: SummarySchema }) })

/**
 * Opens a pull request for a pushed branch, either in the same repository or in the one from which it was
 * forked. If the two branches already have an open pull request, returns that one, so that a client which
 * lost the answer can retry.
 */
export async function createPullRequest(
  host: HostContext,
  request: ProcedurePayload<'ghCreatePr'> & ForgeRequest,
): Promise<PrSummary> {
  const { title, body, isDraft: draft } = request
  const [branch, base] = [checkRef(request.branch), checkRef(request.baseBranch)]
  const forge = await reachForge(host, request)
  const head = (await readPushedNames(forge.folder)).get(branch) ?? branch
  const { owner, name, fork } = forge

  // Ignore forks of other people, which may have a branch of the same name.
  const find = async (target: string) => {
    const { repository } = await forge.query(FIND, { owner, name, head, base: target }, FoundSchema)
    return { repository, open: repository.pullRequests.nodes.find((one) => !isFromElsewhere(one, forge)) }
  }
  const create = async (repositoryId: string, target: string) => {
    const headRefName = fork ? `${fork.owner}:${head}` : head
    const input = { repositoryId, headRefName, baseRefName: target, title, body, draft }
    return (await forge.query(CREATE, { input }, CreatedSchema)).createPullRequest.pullRequest
  }

  const { repository, open } = await find(base)
  if (open) return toSummary(open, sourceOf(forge, repository), forge)
  await refuseUnseen(forge, repository.all.totalCount > 0)
  const created = await create(repository.id, base).catch(async (error: Error) => {
    const missing = /(Base|Head) ref must be a branch/.exec(error.message)?.[1]
    if (!missing) throw error
    const renamed = missing === 'Base' ? await findPresentName(forge, base) : undefined
    if (renamed) return (await find(renamed)).open ?? create(repository.id, renamed)
    // Name the missing branch. With worktrees, it is often the base, which was never pushed.
    const absent = missing === 'Base' ? base : head
    return refuse('forge_branch_missing', `The branch "${absent}" isn't on the remote yet. Push it first.`)
  })
  return toSummary(created, sourceOf(forge, repository), forge)
}

const BranchSchema = z.object({ name: z.string() })

/**
 * Returns the branch's current name if it was renamed on the forge, as happens to main branches. The clone
 * may still use the former name, and pushing that would create the old branch again. The forge only redirects
 * a former name when the branch is read, so this does that.
 */
async function findPresentName(
  { repository, rest }: ForgeReach,
  branch: string,
): Promise<string | undefined> {
  const answer = await rest(`repos/${repository}/branches/${encodeURIComponent(branch)}`).catch(
    () => undefined,
  )
  const present = answer && BranchSchema.safeParse(parseJson(answer)).data?.name
  return present === branch ? undefined : present
}

/**
 * Throws if the repository is the user's own fork and it is unclear where its pull requests should go. Most
 * people contribute to the original, but some develop their fork independently, and their work must not be
 * sent to strangers without asking. `gh` asks in this case, too.
 */
async function refuseUnseen(forge: ForgeReach, hasEarlier: boolean): Promise<void> {
  // Ignore errors, because some tokens may not read the fork's parent.
  const parent = await forge.findParent().catch(() => undefined)
  if (!parent) return
  // If the clone only has a remote for the fork, earlier pull requests there show that the user wants the new
  // one in the fork, too.
  if (parent.remote === forge.remote && hasEarlier) return
  // Compare the fork's current owner, since the remote may still contain the user's former name.
  if (parent.fork?.owner.toLowerCase() !== forge.account.login.toLowerCase()) return
  refuse(
    'forge_base_unknown',
    `This repository is your fork of ${parent.repository}. Run gh repo set-default in a terminal to choose where its pull requests go, then try again.`,
  )
}
