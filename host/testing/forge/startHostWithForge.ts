/*
 * Sets up a project, a bare clone of it, a forge that serves the clone and a host that finds the
 * forge's `gh` in its `bin` folder. The login is written before the host starts. Call it within a
 * running test, since the cleanup is tied to that test's end.
 */
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import {
  procedureDescriptor,
  type ProcedurePayload,
  type ProcedureResult,
} from '../../../renderer/contracts/procedures/catalogue.ts'
import type { RoutedProcedureName } from '../../../renderer/contracts/procedures/routes.ts'
import { testFolder, testRepository } from '../../git/testRepository.ts'
import { clearFolder } from '../clearFolder.ts'
import { startTestHost } from '../startTestHost.ts'
import { startForge } from './startForge.ts'

/**
 * Starts a host, and a forge that serves a project's repository as `team/shop`. Doesn't add the project to
 * the host. `call` calls a procedure for the project, and validates the answer.
 */
export async function startHostWithForge(files: Record<string, string> = { 'a.txt': 'a\n' }) {
  const [place, project] = [testFolder(), testRepository(files)]
  const bare = join(place.path, 'shop.git')
  project.git('clone', '--quiet', '--bare', '--template=', project.path, bare)
  project.git('remote', 'add', 'origin', 'https://github.com/team/shop.git')
  // Git replaces the GitHub address with the bare folder, so fetches and pushes stay on this
  // machine while the configured remote still names `team/shop`.
  project.git('config', `url.${bare}.insteadOf`, 'https://github.com/team/shop.git')
  const forge = await startForge({ folder: place.path, bin: join(place.path, 'bin') })
  forge.signIn()
  const host = await startTestHost({ agentPath: join(place.path, 'bin') })
  // The host stops first because it may still be using the forge, and the folders go last.
  onTestFinished(async () => {
    await host.stop()
    await forge.close()
    for (const { path } of [place, project]) clearFolder(path)
  })

  return {
    host,
    forge,
    project,
    shop: forge.serve('shop', bare),
    async call<Name extends RoutedProcedureName>(
      name: Name,
      payload: Omit<ProcedurePayload<Name>, 'projectLocation'>,
    ): Promise<ProcedureResult<Name>> {
      const result = await host.client.call<unknown>(name, { projectLocation: project.location, ...payload })
      // Only a check: a mismatch throws, but the caller gets the result as the host sent it.
      const schema = procedureDescriptor(name)?.resultSchema
      if (result !== undefined && schema) schema.parse(result)
      return result as ProcedureResult<Name>
    },
  }
}
