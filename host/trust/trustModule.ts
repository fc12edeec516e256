import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { withFolderChecks } from '../files/knownFolders.ts'
import { readSafely } from '../git/git.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { loadTrustedFolders, trustFolder } from './trustedFolders.ts'
import { trustedPlace } from './trustedPlace.ts'

/** Records in which folders the user trusts the files. */
export function createTrustModule(host: HostContext): HostModule {
  return {
    close: loadTrustedFolders(host, readSafely),
    procedures: withFolderChecks(host, [
      procedure('trustFolder', ({ projectLocation, branch }) =>
        trustFolder(readSafely, locationHostPath(projectLocation), branch),
      ),
      procedure('requireTrustedFolder', async ({ projectLocation }) => {
        await trustedPlace(locationHostPath(projectLocation))
      }),
    ]),
  }
}
