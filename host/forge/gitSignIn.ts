import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import { readRemotes } from '../git/remotes.ts'
import { findRepository } from '../git/repository.ts'
import type { HostContext } from '../hostContext.ts'
import { activeLogin, findGh, gitCredentialEnvironment, onlyHelper } from './gh.ts'
import { accountOfProject } from './reachForge.ts'

const GITHUB = 'github.com'

/**
 * Returns the environment that lets Git sign in to the repository's remotes through `gh`. Git first tries the
 * user's own credentials. Many users have none for HTTPS, because they sign in by SSH or have never pushed
 * from a terminal. So `gh` is used for the host that has refused the user's credentials (`refusedBy`), or if
 * the user has chosen another account for the project.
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
 * Returns the command with which Git gets credentials from `gh`. If the environment contains a token for one
 * company's forge, `gh` would send it to any host. So only GitHub and hosts in the settings of `gh` are
 * allowed.
 */
function helperFor(hostname: string): string {
  const isKnown = `"$QUORVANE_GH" config get --host ${hostname} user 2>/dev/null | grep -q .`
  const answer = '"$QUORVANE_GH" auth git-credential "$@"'
  return `!f() { ${hostname === GITHUB ? '' : `${isKnown} && `}${answer}; }; f`
}
