import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { listSshAliases } from './sshAliases.ts'
import { createSshMachines } from './sshMachines.ts'

/** Machines that this one reaches over SSH, each with a host of its own. */
export function createEnvironmentsModule({ dataDir }: HostContext): HostModule {
  const machines = createSshMachines(dataDir)
  return {
    procedures: [
      procedure('sshDiscoverHosts', async () => (await listSshAliases()).map((alias) => ({ alias }))),
      procedure('sshConnect', (request) => machines.connect(request)),
      procedure('sshDisconnect', ({ connectionId }) => machines.disconnect(connectionId)),
    ],
    close: () => machines.close(),
  }
}
