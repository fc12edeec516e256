/*
 * Looks up the repository behind the project's remote with a single query and describes it as the
 * source of its pull requests, treating a project without a usable forge as a normal result.
 */
import * as z from 'zod'
import type { PrSource } from '../../../renderer/contracts/records/git/pullRequest.ts'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import { type ForgeRequest, isWithoutForge, reachForge } from '../reachForge.ts'
import { REPOSITORY, RepositorySchema, sourceOf } from './records.ts'

const FIND = `query($owner: String!, $name: String!) { repository(owner: $owner, name: $name) { ${REPOSITORY} } }`

/** Returns null if the project's main remote isn't on a code forge, or if the user has no `gh`. */
export async function findForgeRepository(
  host: HostContext,
  request: ForgeRequest,
): Promise<PrSource | null> {
  try {
    const forge = await reachForge(host, request)
    const { owner, name } = forge
    const schema = z.object({ repository: RepositorySchema })
    return sourceOf(forge, (await forge.query(FIND, { owner, name }, schema)).repository)
  } catch (error) {
    // Only these two cases mean that there is nothing to show. Others, such as a failed query, are
    // thrown on, so that callers can tell a failure from a project without a forge.
    if (isWithoutForge(error) || (error instanceof HostError && error.code === 'gh_missing')) return null
    throw error
  }
}
