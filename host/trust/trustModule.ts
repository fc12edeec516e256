import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { withFolderChecks } from '../files/knownFolders.ts'
import { readSafely } from '../git/git.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { loadTrustedFolders, trustFolder } from './trustedFolders.ts'
import { placeIfTrusted, trustedPlace } from './trustedPlace.ts'

/** Records in which folders the user trusts the files. */
export function createTrustModule(host: HostContext): HostModule {
  const endStorage = loadTrustedFolders(host, readSafely)
  // Check what the agent has committed while its worktree still exists. The log there says who made the commits.
  const stopListening = host.signals.onTurnEnded(({ location }) =>
    ignoreFailure(placeIfTrusted(locationHostPath(location))),
  )
  return {
    close() {
      stopListening()
      endStorage()
    },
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
