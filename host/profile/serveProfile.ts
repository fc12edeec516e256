/*
 * Builds the routes and procedures through which clients read and change the user's profile. Both
 * share the inner functions, so a statistics route and its procedure give the same kind of answer;
 * the POST routes also set a size limit and a schema for the body. A statistics request first
 * passes the device check in `originOf`. The `generatedAt` it returns then serves as the current
 * time for the figures, so the stated time and the last day they cover agree.
 */
import {
  type ProfileCoreStats,
  type ProfileIdentity,
  ProfileIdentitySchema,
  type ProfileIdentityUpdate,
  type ProfileStatsRequest,
  ProfileStatsRequestSchema,
  type ProfileTokenStats,
  UsageEventsSchema,
} from '../../renderer/contracts/records/usage/profile.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { UsageLog } from '../agents/usage/usageLog.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { get, post } from '../http/route.ts'
import { createActivityRows } from './activityRows.ts'
import { createAgentNames } from './agentNames.ts'
import { readCoreStats } from './coreStats.ts'
import { readTokenStats } from './tokenStats.ts'
import { describeDevice, readIdentity, saveIdentity } from './userIdentity.ts'

/**
 * Gives this machine's windows and paired clients access to the user's identity, and to statistics about the
 * user's work with agents.
 */
export function serveProfile(
  { store }: Pick<HostContext, 'store'>,
  agents: Pick<AgentRegistry, 'report'>,
  usage: Pick<UsageLog, 'append'>,
): Required<Pick<HostModule, 'routes' | 'procedures'>> {
  // Created once and shared by all statistics requests, unlike the agent names, which each request
  // builds anew.
  const rows = createActivityRows(store)

  // Checks the device and returns the fields that core and token statistics have in common. A
  // missing or empty `deviceId` means this device, because the check skips falsy values.
  function originOf({ deviceId, utcOffsetMinutes }: ProfileStatsRequest) {
    const device = describeDevice(store)
    if (deviceId && deviceId !== device.id) {
      throw new HostError(404, 'unknown_device', "This host doesn't know that device.")
    }
    // The rounded offset, such as 330 for 329.6, only goes into the answer. The functions that
    // read the statistics get the request itself, with the offset as it was sent.
    const timezoneOffsetMinutes = Math.round(utcOffsetMinutes)
    return { scope: 'device' as const, device, generatedAt: Date.now(), timezoneOffsetMinutes }
  }

  function coreStats(request: ProfileStatsRequest): ProfileCoreStats {
    const origin = originOf(request)
    const names = createAgentNames(agents.report())
    return {
      ...origin,
      identity: readIdentity(store),
      ...readCoreStats(rows, names, request, origin.generatedAt),
    }
  }

  function tokenStats(request: ProfileStatsRequest): ProfileTokenStats {
    const origin = originOf(request)
    const names = createAgentNames(agents.report())
    return { ...origin, ...readTokenStats(rows, names, request, origin.generatedAt) }
  }

  // The list has a single entry, so its ID is also the current one.
  function devices() {
    const device = describeDevice(store)
    return { devices: [device], currentDeviceId: device.id }
  }

  // Returns the identity as it was passed in, without reading it back from the store.
  function changeIdentity(identity: ProfileIdentity): ProfileIdentityUpdate {
    saveIdentity(store, identity)
    return { identity, device: describeDevice(store) }
  }

  return {
    routes: [
      get('/api/profile/devices', 'session:read', devices),
      post('/api/profile/core-stats', 'session:read', '64 KB', ProfileStatsRequestSchema, ({ body }) =>
        coreStats(body),
      ),
      post('/api/profile/token-stats', 'session:read', '64 KB', ProfileStatsRequestSchema, ({ body }) =>
        tokenStats(body),
      ),
      post('/api/profile/identity', 'session:operate', '64 KB', ProfileIdentitySchema, ({ body }) =>
        changeIdentity(body),
      ),
      // Browsers report usage events here. Desktop windows use the procedure `appendUsageEvents` instead.
      post('/api/profile/usage-events', 'session:operate', '1 MB', UsageEventsSchema, ({ body }) =>
        usage.append(body.events),
      ),
    ],
    procedures: [
      procedure('getProfileDevices', devices),
      procedure('getProfileIdentity', () => ({ identity: readIdentity(store) })),
      procedure('setProfileIdentity', changeIdentity),
      procedure('getProfileCoreStats', coreStats),
      procedure('getProfileTokenStats', tokenStats),
    ],
  }
}
