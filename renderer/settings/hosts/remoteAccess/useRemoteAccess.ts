import { useEffect, useEffectEvent, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { RemoteAccessPairingInfo } from '../../../contracts/records/hosts/remoteAccess.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { settleFailure, tellFailure } from '../../../frame/toast/subjectFailure.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost, readBridge } from '../../../runtime/bridge.ts'

export type PairingRole = 'operator' | 'viewer'

/** A link lives for minutes. Whoever starts to scan just before its end should still get in. */
const RENEW_AHEAD_MS = 60_000

export type RemoteAccess = ReturnType<typeof useRemoteAccess>

/** Whether other devices can reach this host, as it stands and as the user changes it. */
export function useRemoteAccess() {
  const { value, error: readError, change } = useLoaded('pairing', () => callHost('getRemoteAccessPairing'))
  /** After it nobody knows how things stand. */
  const [failure, setFailure] = useState<string>()
  const [isToggling, setToggling] = useState(false)
  const [isRefreshing, setRefreshing] = useState(false)
  /** What the next link is to allow, until the host has made it. */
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
    settleFailure(REMOTE_ACCESS)
    try {
      take(await callHost('refreshRemoteAccessPairing', { preset: wanted }))
    } catch (refusal) {
      const text = loadFailure(refusal)
      setFailure(text)
      tellFailure(REMOTE_ACCESS, text)
    }
    setWantedRole(undefined)
    setRefreshing(false)
  }

  async function toggle(enabled: boolean): Promise<void> {
    setToggling(true)
    settleFailure(REMOTE_ACCESS)
    take({ status: enabled ? 'starting' : 'disabled' })
    try {
      take(await callHost('setRemoteAccessEnabled', { enabled }))
    } catch (refusal) {
      const text = reportToggleFailure(refusal, () => void toggle(true))
      try {
        take(await callHost('getRemoteAccessPairing'))
      } catch {
        setFailure(text)
      }
    }
    setToggling(false)
  }

  // Nobody may take a link for one that allows less.
  const hasLink = ready?.pairingRole === role
  return { info, ready, error, isToggling, isRefreshing, role, hasLink, take, refresh, toggle }
}

const REMOTE_ACCESS = 'remote-access'

const loadFailure = (error: unknown) =>
  translateErrorMessage(error) || t("The state of remote access couldn't be loaded.")

function reportToggleFailure(failure: unknown, retry: () => void): string {
  const isTaken = failure instanceof Error && 'code' in failure && failure.code === 'port_in_use'
  if (!isTaken) {
    const text = translateErrorMessage(failure) || t("Remote access couldn't be turned on or off.")
    tellFailure(REMOTE_ACCESS, text)
    return text
  }
  const [occupiedPort = ''] = /\d+/.exec(failure.message) ?? []
  const text = t('Port {occupiedPort} is already taken. Free it, then try again.', { occupiedPort })
  tellFailure(REMOTE_ACCESS, text, {
    actionProps: { children: t('Retry'), variant: 'danger', onPress: retry },
  })
  return text
}
