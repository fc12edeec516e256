import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import { readRemotes } from '../git/remotes.ts'
import { findRepository } from '../git/repository.ts'
import type { HostContext } from '../hostContext.ts'
import { activeLogin, findGh, gitCredentialEnvironment, onlyHelper } from './gh.ts'
import { accountOfProject } from './reachForge.ts'

const GITHUB = 'github.com'

/**
 * Lets git reach the repository's remotes as `gh` does. Who signs in there by SSH, or has never pushed from a terminal, has no
 * other sign-in for what was cloned from a list. The user's own goes first, so nothing is lent until a host has refused that,
 * unless another account was chosen for the project.
 */
export async function gitSignIn(
  host: HostContext,
  folder: string,
  refusedBy: string | undefined,
): Promise<Record<string, string>> {
  const program = findGh(host)
  const repository = program && (await findRepository(folder))
  if (!program || !repository) return {}
  const urls = (await readRemotes(repository)).map(({ url, fullUrl = url }) => parseUrl(fullUrl))
  const names = new Set(urls.flatMap((url) => (url?.protocol === 'https:' && !url.port ? url.hostname : [])))
  // They become part of a command.
  const hostnames = [...names].filter((name) => /^[\w.-]+$/.test(name))
  for (const hostname of hostnames) {
    const chosen = await accountOfProject(host, folder, hostname)
    if (chosen && chosen.login !== (await activeLogin(program, hostname)))
      return gitCredentialEnvironment(program, chosen)
  }
  if (refusedBy === undefined || !hostnames.includes(refusedBy)) return {}
  return onlyHelper(program, refusedBy, helperFor(refusedBy))
}

/** A token in the environment is for one company's forge, but `gh` would hand it to any host. */
function helperFor(hostname: string): string {
  const isKnown = `"$QUORVANE_GH" config get --host ${hostname} user 2>/dev/null | grep -q .`
  const answer = '"$QUORVANE_GH" auth git-credential "$@"'
  return `!f() { ${hostname === GITHUB ? '' : `${isKnown} && `}${answer}; }; f`
}
