import { homedir } from 'node:os'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { onKnownFolders } from '../files/knownFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { scanSkills } from './scanSkills.ts'

/** The skills that lie in the user's and the projects' folders. */
export function createSkillsModule(host: HostContext): HostModule {
  return {
    procedures: onKnownFolders(host, [
      procedure('scanSkills', ({ projectLocation, agentKind }) =>
        scanSkills({
          home: homedir(),
          project: projectLocation && locationHostPath(projectLocation),
          agentKind,
        }),
      ),
    ]),
  }
}
