/*
 * Opens a pull request through `gh api graphql`, or returns the open one that already joins the
 * two branches. The branch names are checked first, then `reachForge` derives the repository and
 * account from the branch's remote and hands back `ask`, which sends queries as that account. A
 * search always comes before the creation, both because it makes repeated requests harmless and
 * because it supplies the repository id that the mutation needs. Expected failures end in
 * `refuse`, whose message is meant for the user.
 */
import * as z from 'zod'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import type { PrSummary } from '../../renderer/contracts/records/git/pullRequest.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { isSamePath } from '../files/hostPath.ts'
import { checkRef } from '../git/checkNames.ts'
import { readTracking } from '../git/readHead.ts'
import { describeRemote, mainRemote, readRemotes } from '../git/remotes.ts'
import { requireRepository } from '../git/repository.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { accountEnvironment, listAccounts, requireGh, runGh } from './gh.ts'

/**
 * Used by both the search and the mutation, so that one schema and one conversion serve both
 * answers. A field added to `PullRequestSchema` must be added here too, or each answer fails the
 * check.
 */
const FIELDS = 'number isDraft title url headRefOid baseRefName isCrossRepository viewerDidAuthor updatedAt'

/**
 * Only open pull requests count, so a closed or merged one between the same branches doesn't
 * prevent a new one.
 */
const FIND = `query($owner: String!, $name: String!, $head: String!, $base: String!) {
  repository(owner: $owner, name: $name) {
    id
    pullRequests(headRefName: $head, baseRefName: $base, states: OPEN, first: 20) { nodes { ${FIELDS} } }
  }
}`

const CREATE = `mutation($input: CreatePullRequestInput!) {
  createPullRequest(input: $input) { pullRequest { ${FIELDS} } }
}`

const PullRequestSchema = z.object({
  number: z.int(),
  isDraft: z.boolean(),
  title: z.string(),
  url: z.string(),
  headRefOid: z.string(),
  baseRefName: z.string(),
  isCrossRepository: z.boolean(),
  viewerDidAuthor: z.boolean(),
  updatedAt: z.string(),
})
const FoundSchema = z.object({
  repository: z.object({ id: z.string(), pullRequests: z.object({ nodes: z.array(PullRequestSchema) }) }),
})
const CreatedSchema = z.object({ createPullRequest: z.object({ pullRequest: PullRequestSchema }) })

/**
 * Opens a pull request for a branch that was pushed, in the repository that it was pushed to. When the two branches have
 * an open one already, that is the answer: whoever lost the first answer asks again.
 */
export async function createPullRequest(
  host: HostContext,
  request: ProcedurePayload<'ghCreatePr'>,
): Promise<PrSummary> {
  const { title, body, isDraft: draft } = request
  // Both names are checked before anything is run with them.
  const [head, base] = [checkRef(request.branch), checkRef(request.baseBranch)]
  const { owner, name, account, ask } = await reachForge(
    host,
    locationHostPath(request.projectLocation),
    head,
  )

  const { repository } = await ask(FIND, { owner, name, head, base }, FoundSchema)
  // Needed only if the search finds nothing. A missing body or draft flag is undefined, which
  // `JSON.stringify` leaves out of the request.
  const input = { repositoryId: repository.id, headRefName: head, baseRefName: base, title, body, draft }
  // A stranger's fork may have a branch of the same name.
  const { headRefOid, baseRefName, ...pullRequest } =
    repository.pullRequests.nodes.find(({ isCrossRepository }) => !isCrossRepository) ??
    (await ask(CREATE, { input }, CreatedSchema)).createPullRequest.pullRequest
  // Two states suffice, since the pull request was either found among the open ones or has just
  // been created. The head commit and base branch are renamed for the client's record.
  return {
    ...pullRequest,
    state: pullRequest.isDraft ? 'draft' : 'open',
    headSha: headRefOid,
    baseBranch: baseRefName,
    source: { account: { forge: 'github', ...account }, repository: `${owner}/${name}`, capabilities: {} },
  }
}

/** The repository behind a branch's remote, asked as the project's account or else the active one there. */
async function reachForge(host: HostContext, folder: string, branch: string) {
  const program = requireGh(host)
  // The branch's tracking information goes into the choice of remote, since a repository can have
  // several.
  const { tracking } = await readTracking(folder, branch)
  const remote = mainRemote(await readRemotes(await requireRepository(folder)), tracking)
  const described = remote && describeRemote(remote)
  if (!described)
    refuse('forge_no_remote', 'This repository has no remote on a code forge. Add one, then try again.')

  const { hostname } = new URL(described.url)
  // Finds the account chosen for the project in this folder. There may be no such project, or one
  // without a choice, and both lead to the active account below.
  const chosen = host.catalog
    .projects()
    .find(({ location }) => isSamePath(locationHostPath(location), folder))?.ghAccount
  // A chosen account is never replaced silently by another: if its host differs from the remote's,
  // the request ends here.
  if (chosen && chosen.host !== hostname)
    refuse('forge_host_mismatch', "This repository isn't on the chosen account's host.")
  // Tries the project's account, then the one that is active on the remote's host. An account that
  // is signed in but not active doesn't count. `refuse` throws, so `login` always has a value
  // afterwards.
  const { login } =
    chosen ??
    (await listAccounts(program)).find((known) => known.host === hostname && known.active) ??
    refuse('forge_account_unknown', `You are not signed in to ${hostname}. Run gh auth login.`)
  const account = { host: hostname, login }
  const env = await accountEnvironment(program, account)

  // Sends one GraphQL query and returns the content of its `data` field, checked against the
  // schema.
  async function ask<Data>(query: string, variables: object, schema: z.ZodType<Data>): Promise<Data> {
    // Goes to `gh` through its standard input, because a long pull request text would exceed the
    // length allowed for an argument.
    const input = JSON.stringify({ query, variables })
    const { succeeded, output, errors } = await runGh(program, ['api', 'graphql', '--input', '-'], env, input)
    // The forge's own explanation is the most useful message, so it is shown without the prefix
    // that `gh` adds: 'gh: No commits between…' becomes 'No commits between…'. The general
    // sentence appears only if nothing else remains.
    if (!succeeded)
      refuse(
        'forge_request_failed',
        errors.replace(/^gh: /, '').trim() || 'The command for the code forge failed.',
      )
    const answer = z.object({ data: schema }).safeParse(parseJson(output))
    if (answer.success) return answer.data.data
    return refuse(
      'forge_response_invalid',
      "The code forge sent an answer that can't be read. Try again later.",
    )
  }
  return { owner: described.owner, name: described.repo, account, ask }
}

/**
 * The return type `never` lets the compiler treat the code after a call as unreachable, which is
 * why `described` needs no further check above.
 */
function refuse(code: string, message: string): never {
  throw new HostError(422, code, message)
}
