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
 * Opens a pull request for a branch that was pushed, in the repository that it was pushed to or was
 * forked from. When the two branches have an open one already, that is the answer: whoever lost the
 * first answer asks again.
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

  // A stranger's fork may have a branch of the same name.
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
    // Worktrees often come from a branch that is itself still in work.
    const absent = missing === 'Base' ? base : head
    return refuse('forge_branch_missing', `The branch "${absent}" isn't on the remote yet. Push it first.`)
  })
  return toSummary(created, sourceOf(forge, repository), forge)
}

const BranchSchema = z.object({ name: z.string() })

/**
 * The main branch may have been renamed on the forge, and still have its former name in the clone. Pushed, it would come back
 * there beside the new one. The forge leads on from a former name, but only who reads a branch.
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
 * Who has a fork of their own mostly contributes to what it came from, and nobody looks into the fork. But some go their own
 * way, and nothing of theirs may go to strangers unasked: `gh` asks, too.
 */
async function refuseUnseen(forge: ForgeReach, hasEarlier: boolean): Promise<void> {
  // Some tokens may not ask.
  const parent = await forge.findParent().catch(() => undefined)
  if (!parent) return
  // Without a remote for the original, earlier ones tell that the user means the fork.
  if (parent.remote === forge.remote && hasEarlier) return
  // The remote may still name the user as they were called once.
  if (parent.fork?.owner.toLowerCase() !== forge.account.login.toLowerCase()) return
  refuse(
    'forge_base_unknown',
    `This repository is your fork of ${parent.repository}. Run gh repo set-default in a terminal to choose where its pull requests go, then try again.`,
  )
}
