import { randomUUID } from 'node:crypto'
import { hostname } from 'node:os'
import { DISCOVERY_PATH, PROTOCOL_VERSION } from '../../renderer/contracts/wire/names.ts'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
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
export function hostId({ store }: HostContext): string {
  const known = readHostValue<string>(store, 'id')
  if (known) return known
  const id = randomUUID()
  writeHostValue(store, 'id', id)
  return id
}
