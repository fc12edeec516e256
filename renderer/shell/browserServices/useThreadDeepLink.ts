import { useEffect, useRef, useState } from 'react'
import { OPEN_PATH } from '../../boot/offline/threadMessage.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { leavePage } from '../../frame/controls/leavePage.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { dismissAll } from '../overlays/dismissAll.ts'
import { openDeepLinkedThread, parseThreadDeepLink } from './threadDeepLink.ts'

/**
 * Opens the thread that the page's address names, or whose notification the user presses, as soon as a host
 * that has it is online.
 */
export function useThreadDeepLink(): void {
  const [link, setLink] = useState(() => parseThreadDeepLink(location.pathname))
  const wanted = useRef(link)
  const attempts = useRef(Promise.resolve())
  const onlineKeys = remoteServers(({ servers, runtime }) =>
    link
      ? servers
          .map(remoteServerConnectionKey)
          .filter((key) => runtime[key]?.status === 'online')
          .join('\0')
      : '',
  )
  const isListed = useAppStore(
    ({ threads }) =>
      link !== undefined &&
      threads.some(({ id, remoteId }) => id === link.threadId || remoteId === link.threadId),
  )
  useEffect(() => {
    if (!link || remoteServers.getState().servers.length === 0) return
    // Start another attempt after the running one, because a host may come online while the others are still
    // being asked for the thread.
    attempts.current = attempts.current
      .then(async () => {
        if (wanted.current !== link) return
        const outcome = await openDeepLinkedThread(link.threadId)
        if (outcome === 'unknown') return
        if (outcome === 'absent') toast.warning(t('This thread no longer exists.'))
        if (wanted.current === link) wanted.current = undefined
        history.replaceState(history.state, '', link.homePath)
      })
      .catch(() => undefined) // The next host that comes online may have the thread.
  }, [link, onlineKeys, isListed])

  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    // When the user goes back, the page's address may be the link to a thread again. Remove the thread from
    // it, because a reload would open that thread.
    const leaveAddress = () => {
      const left = wanted.current ? undefined : parseThreadDeepLink(location.pathname)
      if (left) history.replaceState(history.state, '', left.homePath)
    }
    window.addEventListener('popstate', leaveAddress, { signal, capture: true })
    function takePath({ data, ports }: MessageEvent<unknown>) {
      if (!isRecord(data) || data.type !== OPEN_PATH) return
      const asked = parseThreadDeepLink(String(data.path))
      if (!asked) return
      ports[0]?.postMessage({ isTaken: true })
      leavePage(() => {
        dismissAll()
        usePanelStore.getState().closeMobileUtilityPage()
        wanted.current = asked
        setLink(asked)
      })
    }
    // Undefined in private windows of some browsers, and on pages loaded over HTTP from another machine.
    const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
    workers?.addEventListener('message', takePath, { signal })
    return () => listening.abort()
  }, [])
}
