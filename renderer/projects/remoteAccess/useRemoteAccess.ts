/*
 * Holds the state of remote access to this host together with the pairing link. Each state from
 * the host goes through `take`, whether it was loaded, pushed or returned by a command. A timer
 * renews the link ahead of its end, and at once if the present link wasn't made here for the
 * selected role.
 */
import { useCallback, useEffect, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { RemoteAccessPairingInfo } from '../../contracts/records/hosts/remoteAccess.ts'
import { errorText } from '../../frame/text/errorText.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'

export type PairingRole = 'operator' | 'viewer'

/** A link lives for minutes. Whoever starts to scan just before its end should still get in. */
const RENEW_AHEAD_MS = 60_000

export type RemoteAccess = ReturnType<typeof useRemoteAccess>

/** Whether other devices can reach this host, as it stands and as the user changes it. */
export function useRemoteAccess() {
  const [info, setInfo] = useState<RemoteAccessPairingInfo>()
  const [error, setError] = useState<string>()
  const [isToggling, setToggling] = useState(false)
  const [isRefreshing, setRefreshing] = useState(false)
  const [role, setRole] = useState<PairingRole>('operator')
  /** The host doesn't say what a link allows, so only one that was made for the shown role may be shown. */
  const [ownLink, setOwnLink] = useState<{ url: string; role: PairingRole }>()

  // Any new state also clears the error, so an old failure doesn't stay next to current data.
  const take = useCallback((next: RemoteAccessPairingInfo) => {
    setInfo(next)
    setError(undefined)
  }, [])
  useEffect(() => {
    // Turns false on unmounting and also on the first pushed change. A push is newer than the
    // answer still under way, which must then not overwrite it.
    let isCurrent = true
    const stop = readBridge()?.onRemoteAccessPairingChanged?.((next) => {
      isCurrent = false
      take(next as RemoteAccessPairingInfo)
    })
    callHost('getRemoteAccessPairing').then(
      (next) => isCurrent && take(next),
      (failure: unknown) => isCurrent && setError(errorText(failure) || loadFailure()),
    )
    return () => {
      isCurrent = false
      stop?.()
    }
  }, [take])

  // Failures are left to the caller: `refresh` reports them, while the timer ignores them.
  const renew = useCallback(
    async (wanted: PairingRole) => {
      const next = await callHost('refreshRemoteAccessPairing', { preset: wanted })
      take(next)
      if (next.status === 'ready') setOwnLink({ url: next.pairingUrl, role: wanted })
    },
    [take],
  )
  const ready = info?.status === 'ready' ? info : undefined
  // Becomes false when the role changes or the host replaces the link by itself. The effect below
  // then asks for a new one without delay.
  const hasOwnLink = ready !== undefined && ownLink?.url === ready.pairingUrl && ownLink.role === role
  const pairingUrl = ready?.pairingUrl
  const expiresAt = ready?.pairingExpiresAt
  useEffect(() => {
    if (!pairingUrl || !expiresAt || isRefreshing) return undefined
    // With 5 minutes left, an own link is renewed after 300,000 − 60,000 = 240,000 ms. With 40
    // seconds left the result is negative, and `Math.max` makes it 0.
    const delay = hasOwnLink ? Date.parse(expiresAt) - Date.now() - RENEW_AHEAD_MS : 0
    const timer = setTimeout(() => ignoreFailure(renew(role)), Math.max(0, delay))
    return () => clearTimeout(timer)
  }, [pairingUrl, expiresAt, hasOwnLink, isRefreshing, role, renew])

  async function refresh(wanted: PairingRole = role): Promise<void> {
    setRole(wanted)
    // Stops the timer effect while the request runs; otherwise the changed role would make it
    // request a second link.
    setRefreshing(true)
    try {
      await renew(wanted)
    } catch (failure) {
      const text = errorText(failure) || loadFailure()
      setInfo(undefined)
      setError(text)
      toast.danger(text)
    }
    setRefreshing(false)
  }

  async function toggle(enabled: boolean): Promise<void> {
    setToggling(true)
    // Shows the expected state until the host answers.
    take({ status: enabled ? 'starting' : 'disabled' })
    try {
      take(await callHost('setRemoteAccessEnabled', { enabled }))
    } catch (failure) {
      // The retry is offered only for a taken port, and it turns access on.
      const text = reportToggleFailure(failure, () => void toggle(true))
      try {
        // Replaces the assumed state with the real one. This clears the error, so the toast alone
        // tells of the failure; only if this request fails too does the text go into `error`.
        take(await callHost('getRemoteAccessPairing'))
      } catch {
        setInfo(undefined)
        setError(text)
      }
    }
    setToggling(false)
  }

  return { info, ready, error, isToggling, isRefreshing, role, hasOwnLink, take, refresh, toggle }
}

const loadFailure = () => t("The state of remote access couldn't be loaded.")

function reportToggleFailure(failure: unknown, retry: () => void): string {
  const isTaken = failure instanceof Error && 'code' in failure && failure.code === 'port_in_use'
  if (!isTaken) {
    const text = errorText(failure) || t("Remote access couldn't be turned on or off.")
    toast.danger(text)
    return text
  }
  const [occupiedPort = ''] = /\d+/.exec(failure.message) ?? []
  const text = t('Port {occupiedPort} is already taken. Free it, then try again.', { occupiedPort })
  toast.danger(text, { actionProps: { children: t('Retry'), variant: 'danger', onPress: retry } })
  return text
}
