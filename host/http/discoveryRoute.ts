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

/**
 * Routes that describe this host to clients that aren't paired yet, and prove its identity to paired ones.
 */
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
    // Requires pairing. Otherwise, another host could forward a client's challenge here, and return this
    // host's signature as its own.
    post('/api/auth/prove-identity', 'session:read', '8 KB', ChallengeSchema, ({ body }) => ({
      signature: proveIdentity(key, desktopId, body.challenge),
    })),
  ]
}

/**
 * The id by which clients recognise this host. It is stored with the host's data, so it survives restarts.
 */
export function hostId({ store }: HostContext): string {
  const known = readHostValue<string>(store, 'id')
  if (known) return known
  const id = randomUUID()
  writeHostValue(store, 'id', id)
  return id
}
