import * as z from 'zod'
import { flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { NOTIFIED_OUTCOMES } from './hostEvent.ts'

export const WebPushSubscriptionSchema = lazy(() =>
  z.object({
    // The host sends requests to this URL. Browsers always provide an HTTPS address, so reject all others.
    endpoint: z.url({ protocol: /^https$/ }),
    expirationTime: z.number().nullable(),
    keys: z.object({ p256dh: nonEmpty, auth: nonEmpty }),
  }),
)
export type WebPushSubscription = z.infer<typeof WebPushSubscriptionSchema>

/**
 * Which notifications a browser wants, according to its own settings. Older clients send none of this, and
 * get all notifications.
 */
export const PushWishesSchema = lazy(() =>
  z.object({
    outcomes: z.array(z.enum(NOTIFIED_OUTCOMES)),
    silent: flag,
    /** The texts of the notifications in the browser's language, because hosts only have English ones. */
    words: z.partialRecord(z.enum(NOTIFIED_OUTCOMES), textUnits(1, 200)).optional(),
  }),
)
export type PushWishes = z.infer<typeof PushWishesSchema>

const nativeOnly = [
  'deviceToken',
  'pushToStartToken',
  'activityTokens',
  'routing',
  'alertPreferences',
] as const
const iosOnly = ['pushToStartToken', 'activityTokens'] as const
const webOnly = ['webPushSubscription', 'webAppBasePath'] as const

/** Registers a device for push messages. Which members are allowed depends on the platform. */
export const PushRegistrationSchema = lazy(() =>
  z
    .object({
      deviceId: nonEmpty,
      platform: z.enum(['web', 'android', 'ios']),
      appVersion: text.optional(),
      deviceToken: text.optional(),
      pushToStartToken: text.optional(),
      activityTokens: z.record(text, text).optional(),
      routing: z.record(text, z.unknown()).optional(),
      alertPreferences: z.record(text, z.unknown()).optional(),
      webPushSubscription: WebPushSubscriptionSchema.optional(),
      webAppBasePath: text.optional(),
      wishes: PushWishesSchema.optional(),
    })
    .superRefine((registration, context) => {
      const refuse = (member: keyof typeof registration, reason: string) =>
        context.addIssue({ code: 'custom', path: [member], message: `${member} is ${reason}` })
      const refusePresent = (members: readonly (keyof typeof registration)[], reason: string) => {
        for (const member of members) if (registration[member] !== undefined) refuse(member, reason)
      }

      if (registration.platform === 'web') {
        refusePresent(nativeOnly, 'native-only')
        for (const member of webOnly) if (!registration[member]) refuse(member, 'required on web')
      } else {
        refusePresent(webOnly, 'web-only')
        if (registration.platform === 'android') refusePresent(iosOnly, 'iOS-only')
      }
    }),
)
export type PushRegistration = z.infer<typeof PushRegistrationSchema>
