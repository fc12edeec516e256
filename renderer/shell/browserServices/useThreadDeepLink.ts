import { useEffect, useRef, useState } from 'react'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { useAppStore } from '../../state/app/store.ts'
import { openDeepLinkedThread, parseThreadDeepLink } from './threadDeepLink.ts'

/** Opens the thread that the page's address names, as soon as a host that has it is there. */
export function useThreadDeepLink(): void {
  const [link] = useState(() => parseThreadDeepLink(location.pathname))
  const isDone = useRef(false)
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
    // One after another: a host may come online while the others are still being asked.
    attempts.current = attempts.current
      .then(async () => {
        if (isDone.current || !(await openDeepLinkedThread(link.threadId))) return
        isDone.current = true
        history.replaceState(history.state, '', link.homePath)
      })
      .catch(() => undefined) // The next host that comes online may have it.
  }, [link, onlineKeys, isListed])
}
