import { mkdir, readdir, rename, rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import { fileError } from '../files/fileError.ts'
import { requireFullPath } from '../files/hostPath.ts'
import { activeLogin, findGh, gitCredentialEnvironment, runGh } from '../forge/gh.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { checkRemoteUrl } from './checkNames.ts'
import { git, runGit } from './git.ts'

type Source = ProcedurePayload<'cloneRepo'>['source']

/** Keyed by target folder: the clones that are still running. */
const underWay = new Map<string, { url: string; done: Promise<void> }>()

/**
 * Clones a repository into a new folder and returns its path. A failed clone leaves nothing behind. Repeating
 * the request while the clone is running, for example after a page reload, waits for it.
 */
export async function cloneRepository(
  host: HostContext,
  options: {
    parentPath: string
    name: string
    source: Source
  },
): Promise<string> {
  const { name, source } = options
  const parentPath = requireFullPath(options.parentPath)
  if (/^\.{0,2}$|[/\\\0]/.test(name)) {
    throw new HostError(422, 'invalid_folder_name', `"${name}" is not a valid name for a folder.`)
  }
  const url = checkRemoteUrl(source.kind === 'url' ? source.url : forgeUrl(source))
  const gh = findGh(host)
  const env = source.kind === 'github' && gh ? await gitCredentialEnvironment(gh, source.account) : {}
  await mkdir(parentPath, { recursive: true }).catch((error: unknown) =>
    Promise.reject(fileError(error, parentPath)),
  )
  const bySsh = source.kind === 'github' && gh ? await findSshUrl(gh, parentPath, source) : undefined
  const folder = join(parentPath, name)
  const running = underWay.get(folder)
  if (running && running.url !== url)
    throw new HostError(422, 'project_folder_exists', `${folder} already exists.`)
  const done =
    running?.done ?? cloneInto(parentPath, name, bySsh ?? url, env).finally(() => underWay.delete(folder))
  underWay.set(folder, { url, done })
  await done
  return folder
}

async function cloneInto(parentPath: string, name: string, url: string, env: Record<string, string>) {
  const folder = join(parentPath, name)
  const content = await readdir(folder).catch(({ code }: NodeJS.ErrnoException) =>
    code === 'ENOENT' ? undefined : ['a file'],
  )
  if (content?.length) throw new HostError(422, 'project_folder_exists', `${folder} already exists.`)
  // Clone into a temporary folder. A killed Git leaves an incomplete repository, which must not block the
  // next attempt or look complete.
  const half = `.${name}.cloning`
  await rm(join(parentPath, half), { recursive: true, force: true })
  // A large repository can take hours on a slow connection. Git has to report its progress, because it counts
  // as stuck if it prints nothing for too long.
  await git(parentPath, ['clone', '--progress', '--', url, half], { env })
  if (content) await rmdir(folder)
  await rename(join(parentPath, half), folder)
}

type ForgeSource = Extract<Source, { kind: 'github' }>

const MAX_SSH_SILENCE_MS = 15_000

/**
 * Returns the repository's SSH URL if the user has configured `gh` for SSH. These users often have no other
 * way to push from a terminal.
 *
 * Returns undefined if the user's SSH key doesn't work here, for instance because it needs a passphrase.
 * Accounts other than the active one get no SSH URL either, because the key usually belongs to the active
 * one.
 */
async function findSshUrl(gh: string, folder: string, source: ForgeSource): Promise<string | undefined> {
  const { host, login } = source.account
  const { output } = await runGh(gh, ['config', 'get', '--host', host, 'git_protocol'])
  if (output.trim() !== 'ssh' || login !== (await activeLogin(gh, host))) return undefined
  const url = checkRemoteUrl(`git@${host}:${source.nameWithOwner}.git`)
  const look = await runGit(folder, ['ls-remote', '--', url, 'HEAD'], { maxSilenceMs: MAX_SSH_SILENCE_MS })
  return look.exitCode === 0 ? url : undefined
}

function forgeUrl({ account, nameWithOwner }: ForgeSource): string {
  return `https://${account.host}/${nameWithOwner}.git`
}
