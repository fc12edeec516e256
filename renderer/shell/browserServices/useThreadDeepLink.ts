import { useEffect, useRef, useState } from 'react'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { useAppStore } from '../../state/app/store.ts'
import { openDeepLinkedThread, parseThreadDeepLink } from './threadDeepLink.ts'

/** Opens the thread that the page's address names, as soon as a host that has it is there. */
export function useThreadDeepLink(): void {
  const [link] = useState(() => parseThreadDeepLink(location.pathname))
  const isDone = useRef(false)
  const isOpening = useRef(false)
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
    if (!link || isDone.current || isOpening.current || remoteServers.getState().servers.length === 0) return
    isOpening.current = true
    openDeepLinkedThread(link.threadId)
      .then((isOpen) => {
        if (!isOpen) return
        isDone.current = true
        history.replaceState(history.state, '', link.homePath)
      })
      .catch(() => undefined) // The next host that comes online may have it.
      .finally(() => (isOpening.current = false))
  }, [link, onlineKeys, isListed])
}
