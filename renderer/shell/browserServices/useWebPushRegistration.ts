/*
 * Brings the push registration at the host in line with the settings whenever the host, the
 * connection, the wishes, the permission or the language change. Each run of the effect queues an
 * update behind the earlier ones, and its cleanup marks it as outdated, so an overtaken update
 * that hasn't started is skipped. An update first ends a registration at a former host, then
 * unregisters or registers at the present one. The `registered` ref carries the details needed for
 * a later removal from one update to the next.
 */
import { useEffect, useRef } from 'react'
import { NOTIFIED_OUTCOMES } from '../../contracts/records/hosts/hostEvent.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { wantsOutcome } from '../../contracts/settings/shouldNotify.ts'
import { t } from '../../frame/text/t.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServer } from '../../remote/servers/types.ts'
import { OUTCOME_WORDS } from '../notifications/outcomeWords.ts'
import { useNotificationPermissionRevision } from './notificationPermission.ts'
import { getPushDeviceId } from './pushDeviceId.ts'
import { registerWebPush, unregisterWebPush } from './webPush.ts'

type Registration = Pick<RemoteServer, 'desktopId' | 'endpoint' | 'accessToken'> & { deviceId: string }

/** Keeps this browser registered for the push notifications of its host, as long as the user wants them. */
export function useWebPushRegistration(server: RemoteServer | undefined, isConnected: boolean): void {
  const wantsNotifications = useSharedSettingsStore((settings) => settings.notificationsEnabled)
  const notificationStatuses = useSharedSettingsStore((settings) => settings.notificationStatuses)
  const silent = useSharedSettingsStore((settings) => !settings.notificationSound)
  // The effect doesn't read `revision` or `locale`. They are dependencies so that it runs again
  // when the permission may have changed, or when `words` need another language.
  const revision = useNotificationPermissionRevision()
  const locale = useActiveLocale()
  const registered = useRef<Registration>(undefined)
  const earlier = useRef(Promise.resolve())
  const desktopId = server && remoteServerConnectionKey(server)
  const { endpoint, accessToken } = server ?? {}

  useEffect(() => {
    let isCurrent = true
    const { clientFactory } = remoteServers.getState()
    async function update() {
      const former = registered.current
      // A new access token alone doesn't count as another host; the update then just registers
      // again. Without a server, `desktopId` is undefined, so a former registration is ended here
      // too.
      if (former && (former.desktopId !== desktopId || former.endpoint !== endpoint)) {
        registered.current = undefined
        // Uses the former endpoint and token, because `server` already describes another host or
        // none.
        await unregisterWebPush(clientFactory(former.endpoint, former.accessToken), former.deviceId)
      }
      if (!desktopId || !endpoint || !accessToken) return
      const deviceId = await getPushDeviceId()
      // Reading the id takes time. If something changed meanwhile, the next update in the queue
      // does the work.
      if (!isCurrent) return
      const client = clientFactory(endpoint, accessToken)
      // Unregisters even if the ref is empty, because it starts empty on each page load while the
      // host may still hold a registration.
      if (!wantsNotifications) {
        registered.current = undefined
        await unregisterWebPush(client, deviceId)
      } else if (isConnected) {
        const outcomes = NOTIFIED_OUTCOMES.filter((outcome) =>
          wantsOutcome({ notificationStatuses }, outcome),
        )
        const words = Object.fromEntries(outcomes.map((outcome) => [outcome, t(OUTCOME_WORDS[outcome])]))
        const isTold = await registerWebPush(client, deviceId, { outcomes, silent, words })
        if (isTold && isCurrent) registered.current = { desktopId, endpoint, accessToken, deviceId }
      }
    }
    // Run one update after another. Otherwise, ending the previous registration could also end the new one.
    // Failures are ignored, because open pages show notifications without push.
    earlier.current = earlier.current.then(() => (isCurrent ? update() : undefined)).catch(() => undefined)
    // Unregisters nothing, so push messages can go on after the component is gone.
    return () => {
      isCurrent = false
    }
  }, [
    desktopId,
    endpoint,
    accessToken,
    isConnected,
    wantsNotifications,
    notificationStatuses,
    silent,
    revision,
    locale,
  ])
}
