import { randomUUID } from 'node:crypto'
import { hostname } from 'node:os'
import { join } from 'node:path'
import * as z from 'zod'
import { textUnits } from '../../renderer/contracts/kit.ts'
import { DISCOVERY_PATH, PROTOCOL_VERSION } from '../../renderer/contracts/wire/names.ts'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { openHostKey, placeOf, proveIdentity, publicKeyOf } from '../access/hostKey.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { get, post, type Route } from './route.ts'

const ChallengeSchema = z.object({ challenge: textUnits(1, 200) })

/** Tell a client what this host is and offers, before it is paired, and prove it afterwards. */
export function createDiscoveryRoutes(host: HostContext, modules: readonly HostModule[]): Route[] {
  const desktopId = hostId(host)
  const key = openHostKey(host.dataDir)
  const document = {
    protocolVersion: PROTOCOL_VERSION,
    desktopId,
    identity: {
      key: publicKeyOf(key),
      run: host.events.epoch,
      place: placeOf(join(host.dataDir, 'quorvane.sqlite'), desktopId),
    },
    label: hostname() || 'This machine',
    appVersion: host.appVersion,
    platform: process.platform,
    hostMode: 'local',
    auth: { scopes: SCOPES },
    capabilities: Object.assign({}, ...modules.map((module) => module.capabilities)) as object,
  }
  return [
    get(DISCOVERY_PATH, 'open', () => document),
    // Not open to everybody: another host could hand on the challenge, and take the answer for its own.
    post('/api/auth/prove-identity', 'session:read', '8 KB', ChallengeSchema, ({ body }) => ({
      signature: proveIdentity(key, desktopId, body.challenge),
    })),
  ]
}

/** Clients know the host by this id, so it stays the same as long as its data does. */
export function hostId({ store }: HostContext): string {
  const known = readHostValue<string>(store, 'id')
  if (known) return known
  const id = randomUUID()
  writeHostValue(store, 'id', id)
  return id
}
