/*
 * Shows the sessions passed in by the parent in a collapsible list and lets the user end each of
 * them. `PairedDevices` owns the request, and a row only reports the press through `onRevoke`.
 * After the host's answer, the pairing data is fetched anew and given to `take`, so the list
 * changes through the `sessions` prop and not through local state.
 */
import { ChevronRight, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { RemoteAccessSession } from '../../../contracts/records/hosts/remoteAccess.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { i18n } from '../../../frame/text/i18n.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'
import type { RemoteAccess } from './useRemoteAccess.ts'

/**
 * Formats in the app's locale and not in the system's default.
 */
const formatTime = (time: string) =>
  new Date(time).toLocaleString(i18n.locale, {
    dateStyle: 'medium',
    timeStyle: 'short',
  })
const formatDay = (time: string) => new Date(time).toLocaleDateString(i18n.locale, { dateStyle: 'medium' })

type Props = { sessions: readonly RemoteAccessSession[]; take: RemoteAccess['take'] }

/** Lists the devices that are paired with this host. The user can revoke the access of each. */
export function PairedDevices({ sessions, take }: Props) {
  // The session whose revocation is under way. Its row shows a pending, disabled button.
  const [revokingId, setRevokingId] = useState<string>()

  async function revoke(sessionId: string): Promise<void> {
    setRevokingId(sessionId)
    try {
      const { revoked } = await callHost('revokeRemoteAccessSession', { sessionId })
      // The call can succeed without revoking anything, so that case gets its own message instead
      // of the one for a failed request.
      if (revoked) toast.success(t('Access revoked'))
      else toast.danger(t("The device's access wasn't revoked. It may have ended already."))
      // Fetched after either answer: if the access had already ended, the list on the page may be
      // outdated too.
      take(await callHost('getRemoteAccessPairing'))
    } catch (failure) {
      showFailure(failure, { title: t("Access couldn't be revoked.") })
    }
    // Reached after a failure as well, since the `catch` doesn't rethrow. Otherwise the button
    // would stay disabled.
    setRevokingId(undefined)
  }

  // The browser keeps the open state of the `details` element, so updates of the list don't close
  // it.
  return (
    <details className="group border-t border-separator pt-4">
      <summary className="flex cursor-pointer list-none items-center gap-2 rounded-md outline-focus">
        <ChevronRight
          aria-hidden
          className="size-4 shrink-0 text-muted transition-transform group-open:rotate-90"
        />
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-2 text-sm font-medium">
            {t('Paired devices')}
            <SettingsBadge>{sessions.length}</SettingsBadge>
          </span>
          <span className="text-xs text-muted">
            {sessions.length === 0 ? t('No devices are paired.') : t('These devices can reach this host.')}
          </span>
        </span>
      </summary>
      {sessions.length === 0 ? (
        <p className="pt-2 pl-6 text-sm text-muted">{t('Scan the code with another device to pair it.')}</p>
      ) : (
        <ul className="divide-y divide-separator pt-2 pl-6">
          {sessions.map((session) => (
            <DeviceRow
              key={session.id}
              session={session}
              isRevoking={session.id === revokingId}
              onRevoke={() => void revoke(session.id)}
            />
          ))}
        </ul>
      )}
    </details>
  )
}

type RowProps = { session: RemoteAccessSession; isRevoking: boolean; onRevoke: () => void }

/**
 * `role` and `connected` can be missing, and then their badge or dot is left out. `connected` is
 * compared with `undefined`, because `false` must still show as disconnected. A role other than
 * `operator` appears as view only.
 */
function DeviceRow({ session, isRevoking, onRevoke }: RowProps) {
  const { label, deviceType, role, expiresAt, connected, lastConnectedAt } = session
  // `||` also replaces an empty label. The name goes into the label of the revoke button too,
  // which tells the rows apart for screen readers.
  const name = label || t('Unnamed device')
  return (
    <li className="flex items-center gap-3 py-2">
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2 text-sm font-medium">
          <span className="truncate">{name}</span>
          {role && (
            <SettingsBadge>
              {role === 'operator' ? t('Full control') : t(msg('View only', 'what a paired device may do'))}
            </SettingsBadge>
          )}
          {connected !== undefined && (
            <span className="flex shrink-0 items-center gap-1.5 text-xs font-normal text-muted">
              <span
                aria-hidden
                className={`size-1.5 rounded-full ${connected ? 'bg-success' : 'border border-muted'}`}
              />
              {connected ? t('Connected') : t('Disconnected')}
            </span>
          )}
        </p>
        <p className="text-xs text-muted">
          {t('{meta} · until {expiresAt}', {
            meta: deviceType || t('Unknown client'),
            expiresAt: formatDay(expiresAt),
          })}
        </p>
        <p className="text-xs text-muted">
          {lastConnectedAt
            ? t('Last seen {time}', { time: formatTime(lastConnectedAt) })
            : t('Never connected')}
        </p>
      </div>
      <IconButton
        label={t('Revoke access for {name}', { name })}
        isPending={isRevoking}
        isDisabled={isRevoking}
        className="text-danger"
        onPress={onRevoke}
      >
        <Trash2 />
      </IconButton>
    </li>
  )
}
