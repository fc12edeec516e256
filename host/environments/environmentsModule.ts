/*
 * Assembles the parts that deal with remote machines into one host module. Managed environments
 * are controlled through HTTP routes, and requests to them are forwarded; the separate SSH
 * machines are reached through procedures. Both are created here, and closed together with the
 * module.
 */
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { createEnvironmentRoutes } from './environmentRoutes.ts'
import { forwardToEnvironments } from './forwardRequests.ts'
import { createManagedEnvironments } from './managedEnvironments.ts'
import { createParentTickets } from './parentTickets.ts'
import { listSshAliases } from './sshAliases.ts'
import { createSshMachines } from './sshMachines.ts'

/** Manages machines that this one reaches over SSH. Each runs a host of its own. */
export function createEnvironmentsModule(host: HostContext): HostModule {
  const { sessions } = host
  const machines = createSshMachines(host)
  const environments = createManagedEnvironments(host)
  // The routes issue tickets and the forwarder looks up their owners, so both must get this same
  // object. With two, the forwarder wouldn't find the tickets that clients were given.
  const tickets = createParentTickets(sessions)
  environments.resume()
  return {
    capabilities: { sshEnvironments: { versions: [1] } },
    routes: createEnvironmentRoutes(environments, tickets),
    passThrough: forwardToEnvironments({ environments, tickets, sessions }),
    procedures: [
      procedure('sshDiscoverHosts', async () => (await listSshAliases()).map((alias) => ({ alias }))),
      procedure('sshConnect', (request) => machines.connect(request)),
      procedure('sshDisconnect', ({ connectionId }) => machines.disconnect(connectionId)),
    ],
    close() {
      environments.close()
      machines.close()
    },
  }
}
