import { useEffect, useEffectEvent, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { RemoteAccessPairingInfo } from '../../../contracts/records/hosts/remoteAccess.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { clearSubjectFailure, showSubjectFailure } from '../../../frame/toast/subjectFailure.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost, readBridge } from '../../../runtime/bridge.ts'

export type PairingRole = 'operator' | 'viewer'

/** Links expire after a few minutes. Renew them early, so that the page never shows an expired one. */
const RENEW_AHEAD_MS = 60_000

export type RemoteAccess = ReturnType<typeof useRemoteAccess>

/** The state of remote access to this host, and the actions that change it. */
export function useRemoteAccess() {
  const { value, error: readError, change } = useLoaded('pairing', () => callHost('getRemoteAccessPairing'))
  /** Why the last action failed, if it's unknown whether remote access is on now. */
  const [failure, setFailure] = useState<string>()
  const [isToggling, setToggling] = useState(false)
  const [isRefreshing, setRefreshing] = useState(false)
  /**
   * The permissions that the user has selected for the next pairing link, until the host has created that
   * link.
   */
  const [wantedRole, setWantedRole] = useState<PairingRole>()
  const info = failure === undefined ? value : undefined
  const error = failure ?? (readError === undefined ? undefined : loadFailure(readError))

  function take(next: RemoteAccessPairingInfo): void {
    change(next)
    setFailure(undefined)
  }
  const takeNews = useEffectEvent(take)
  useEffect(
    () => readBridge()?.onRemoteAccessPairingChanged?.((next) => takeNews(next as RemoteAccessPairingInfo)),
    [],
  )

  const ready = info?.status === 'ready' ? info : undefined
  const obstacle = info && obstacleOf(info)
  const role = wantedRole ?? ready?.pairingRole ?? 'operator'
  const expiresAt = ready?.pairingExpiresAt
  useEffect(() => {
    if (!expiresAt || isRefreshing) return undefined
    const renew = () => ignoreFailure(callHost('refreshRemoteAccessPairing', { preset: role }).then(takeNews))
    const timer = setTimeout(renew, Math.max(0, Date.parse(expiresAt) - Date.now() - RENEW_AHEAD_MS))
    return () => clearTimeout(timer)
  }, [expiresAt, isRefreshing, role])

  async function refresh(wanted: PairingRole = role): Promise<void> {
    setWantedRole(wanted)
    setRefreshing(true)
    clearSubjectFailure(REMOTE_ACCESS)
    try {
      take(await callHost('refreshRemoteAccessPairing', { preset: wanted }))
    } catch (refusal) {
      const text = loadFailure(refusal)
      setFailure(text)
      showSubjectFailure(REMOTE_ACCESS, text)
    }
    setWantedRole(undefined)
    setRefreshing(false)
  }

  async function toggle(enabled: boolean): Promise<void> {
    setToggling(true)
    clearSubjectFailure(REMOTE_ACCESS)
    take({ status: enabled ? 'starting' : 'disabled' })
    try {
      take(await callHost('setRemoteAccessEnabled', { enabled }))
    } catch (refusal) {
      const now = await callHost('getRemoteAccessPairing').catch(() => undefined)
      if (now) take(now)
      // If remote access is turned on but can't start, the page already shows the reason. So report only
      // other errors.
      if (!now || !obstacleOf(now)) {
        const text = reportToggleFailure(refusal, () => void toggle(true))
        if (!now) setFailure(text)
      }
    }
    setToggling(false)
  }

  // Hide a pairing link with other permissions than the selected ones, so that the user doesn't grant more
  // than they have selected.
  const hasLink = ready?.pairingRole === role
  return { info, ready, obstacle, error, isToggling, isRefreshing, role, hasLink, take, refresh, toggle }
}

const REMOTE_ACCESS = 'remote-access'

const loadFailure = (error: unknown) =>
  translateErrorMessage(error) || t("The state of remote access couldn't be loaded.")

/** Returns the reason why remote access is off although the user has turned it on. */
const obstacleOf = (info: RemoteAccessPairingInfo) =>
  info.status === 'disabled' && info.failure ? toggleFailure(info.failure) : undefined

const isPortTaken = (failure: unknown): failure is { message: string } =>
  typeof failure === 'object' && failure !== null && 'code' in failure && failure.code === 'port_in_use'

function toggleFailure(failure: unknown): string {
  if (!isPortTaken(failure))
    return translateErrorMessage(failure) || t("Remote access couldn't be turned on or off.")
  const [occupiedPort = ''] = /\d+/.exec(failure.message) ?? []
  return t('Port {occupiedPort} is already taken. Free it, then try again.', { occupiedPort })
}

function reportToggleFailure(failure: unknown, retry: () => void): string {
  const text = toggleFailure(failure)
  const actionProps = { children: t('Retry'), variant: 'danger', onPress: retry } as const
  showSubjectFailure(REMOTE_ACCESS, text, isPortTaken(failure) ? { actionProps } : {})
  return text
}
