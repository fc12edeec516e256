import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import { requireFullPath } from '../files/hostPath.ts'
import { findGh, gitCredentialEnvironment } from '../forge/gh.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { checkRemoteUrl } from './checkNames.ts'
import { git } from './git.ts'

type Source = ProcedurePayload<'cloneRepo'>['source']

/** Clones into a new folder and answers its path. A clone that fails leaves nothing behind. */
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
    throw new HostError(422, 'invalid_folder_name', `"${name}" cannot be the name of a folder.`)
  }
  const url = checkRemoteUrl(source.kind === 'url' ? source.url : forgeUrl(source))
  const gh = findGh(host)
  const env = source.kind === 'github' && gh ? await gitCredentialEnvironment(gh, source.account) : {}
  await mkdir(parentPath, { recursive: true })
  // A large repository over a slow line takes hours, and only its progress shows that it still arrives.
  await git(parentPath, ['clone', '--progress', '--', url, name], { env })
  return join(parentPath, name)
}

function forgeUrl({ account, nameWithOwner }: Extract<Source, { kind: 'github' }>): string {
  return `https://${account.host}/${nameWithOwner}.git`
}
