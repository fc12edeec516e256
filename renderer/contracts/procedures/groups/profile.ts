import * as z from 'zod'
import {
  type ProfileCoreStats,
  ProfileDevicesSchema,
  ProfileIdentitySchema,
  type ProfileIdentityUpdate,
  ProfileStatsRequestSchema,
  type ProfileTokenStats,
  UsageEventsSchema,
} from '../../records/usage/profile.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

export const profileProcedures = defineProcedureGroup('main-local', {
  getProfileDevices: { result: ProfileDevicesSchema },
  getProfileIdentity: { result: () => z.object({ identity: ProfileIdentitySchema }) },
  setProfileIdentity: { payload: ProfileIdentitySchema, result: unchecked<ProfileIdentityUpdate>() },
  getProfileCoreStats: { payload: ProfileStatsRequestSchema, result: unchecked<ProfileCoreStats>() },
  getProfileTokenStats: { payload: ProfileStatsRequestSchema, result: unchecked<ProfileTokenStats>() },
  appendUsageEvents: { payload: UsageEventsSchema },
  /** Copies an area of the calling window to the clipboard. The area is in the window's own pixels. */
  copyShareImage: {
    payload: () =>
      z.object({
        x: z.number(),
        y: z.number(),
        width: z.number().positive(),
        height: z.number().positive(),
      }),
  },
})
