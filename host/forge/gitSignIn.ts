import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import { readRemotes } from '../git/remotes.ts'
import { findRepository } from '../git/repository.ts'
import type { HostContext } from '../hostContext.ts'
import { activeLogin, findGh, gitCredentialEnvironment, onlyHelper } from './gh.ts'
import { accountOfProject } from './reachForge.ts'

const GITHUB = 'github.com'

/**
 * Returns the environment that lets Git sign in to the repository's remotes through `gh`. Users who sign in
 * by SSH, or have never pushed from a terminal, have no other credentials for a repository that they cloned
 * from a list. Git first tries the user's own credentials: `gh` is only used for the host that has refused
 * these (`refusedBy`), or if the user chose another account for the project.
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
  // The names become part of a shell command, so only allow safe ones.
  const hostnames = [...names].filter((name) => /^[\w.-]+$/.test(name))
  for (const hostname of hostnames) {
    const chosen = await accountOfProject(host, folder, hostname)
    if (chosen && chosen.login !== (await activeLogin(program, hostname)))
      return gitCredentialEnvironment(program, chosen)
  }
  if (refusedBy === undefined || !hostnames.includes(refusedBy)) return {}
  return onlyHelper(program, refusedBy, helperFor(refusedBy))
}

/**
 * Returns the credential helper's command. `gh` would send a token from the environment, which is meant for
 * one company's forge, to any host, so only hosts in its settings are allowed.
 */
function helperFor(hostname: string): string {
  const isKnown = `"$QUORVANE_GH" config get --host ${hostname} user 2>/dev/null | grep -q .`
  const answer = '"$QUORVANE_GH" auth git-credential "$@"'
  return `!f() { ${hostname === GITHUB ? '' : `${isKnown} && `}${answer}; }; f`
}
