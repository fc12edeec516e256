import { randomUUID } from 'node:crypto'
import { hostname } from 'node:os'
import { DISCOVERY_PATH, PROTOCOL_VERSION } from '../../renderer/contracts/wire/names.ts'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { get, type Route } from './route.ts'

/** Tells a client what this host is and offers, before it is paired. */
export function createDiscoveryRoute(host: HostContext, modules: readonly HostModule[]): Route {
  const document = {
    protocolVersion: PROTOCOL_VERSION,
    desktopId: hostId(host),
    label: hostname() || 'This machine',
    appVersion: host.appVersion,
    platform: process.platform,
    hostMode: 'local',
    auth: { scopes: SCOPES },
    capabilities: Object.assign({}, ...modules.map((module) => module.capabilities)) as object,
  }
  return get(DISCOVERY_PATH, 'open', () => document)
}

/** Clients know the host by this id, so it stays the same as long as its data does. */
function hostId({ store }: HostContext): string {
  const known = store.prepare("SELECT value FROM host WHERE name = 'id'").get<{ value: string }>()
  if (known) return known.value
  const id = randomUUID()
  store.prepare("INSERT INTO host (name, value) VALUES ('id', ?)").run(id)
  return id
}
