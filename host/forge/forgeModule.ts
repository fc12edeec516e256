/*
 * Gathers the forge procedures into one host module. Pull request and workflow procedures come
 * from their own factories and are wrapped in `withFolderChecks`, while the two defined here
 * concern accounts and not a project folder, so they stay outside it.
 */
import * as z from 'zod'
import type { ForgeAccount } from '../../renderer/contracts/records/projects/project.ts'
import { withFolderChecks } from '../files/knownFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { createCiProcedures } from './ci/ciProcedures.ts'
import { accountEnvironment, findGh, listAccounts, requireGh, runGh } from './gh.ts'
import { createPullRequestProcedures } from './pullRequests/pullRequestProcedures.ts'

/** Serves data from code forges, read through the user's `gh`. */
export function createForgeModule(host: HostContext): HostModule {
  return {
    procedures: [
      procedure('ghListAccounts', async () => {
        // Without `gh` the answer is an empty list, so a client can ask at any time. Listing
        // repositories requires the program instead.
        const program = findGh(host)
        return { accounts: program ? await listAccounts(program) : [] }
      }),
      procedure('ghListRepos', async ({ account }) => ({ repos: await listRepos(requireGh(host), account) })),
      ...withFolderChecks(host, [...createPullRequestProcedures(host), ...createCiProcedures(host)]),
    ],
  }
}

/**
 * The positions must match the array that the `jq` filter in `listRepos` builds.
 */
const RepoLineSchema = z.tuple([z.string(), z.string().nullable(), z.boolean(), z.string().nullable()])

/** Lists the account's repositories, including those of its organisations, most recently pushed first. */
async function listRepos(program: string, account: ForgeAccount) {
  // Prints each repository as one line of JSON. Line breaks within a description are escaped
  // there, so the output can be split at line ends, even when it joins several pages.
  const line = '.[] | [.full_name, .description, .private, .pushed_at] | tojson'
  const args = ['api', 'user/repos?per_page=100&sort=pushed', '--paginate', '--jq', line]
  const { succeeded, output, errors } = await runGh(program, args, await accountEnvironment(program, account))
  if (!succeeded)
    throw new HostError(422, 'forge_request_failed', errors.trim() || 'GitHub refused to list repositories.')
  return output
    .split('\n')
    .filter(Boolean)
    .map((text) => {
      // A repository without a push time gets no `pushedAt` field at all, instead of a null.
      const [nameWithOwner, description, isPrivate, pushedAt] = RepoLineSchema.parse(JSON.parse(text))
      return { nameWithOwner, description, isPrivate, ...(pushedAt && { pushedAt }) }
    })
}
