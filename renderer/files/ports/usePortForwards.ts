/*
 * Loads a paired host's ports and runs the actions on them: start, open, copy and stop. Requests
 * go through withClient under the server's connection key, and a rising refreshVersion in
 * usePortsStore triggers a new load. Actions that contact the host run inside during, which marks
 * them as busy and turns a failure into a toast, so callers needn't handle promises. Starting or
 * stopping changes the held list first and then reloads it. Opening needs an enter path from the
 * host, which is appended to the server's endpoint.
 */
import { useState } from 'react'
import type { HostPorts, PortForward } from '../../contracts/records/hosts/forwardedPort.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { copyAwaitedText } from '../../frame/toast/withUserActivation.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import type { RemoteServer } from '../../remote/servers/types.ts'
import { isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { openAwaitedUrl } from '../../runtime/values/links.ts'
import { joinEndpointPath, rawForwardAddress } from './forwardAddresses.ts'
import { useLoadingMark, usePortsStore } from './usePortsStore.ts'

const RETRY_AFTER_MS = 500

type Work = 'starting' | 'opening' | 'copying' | 'stopping'

/** Returns the ports and forwards of one paired host, and the actions for them. */
export function usePortForwards(server: RemoteServer) {
  const key = remoteServerConnectionKey(server)
  const refreshVersion = usePortsStore((state) => state.refreshVersion)
  const {
    value: ports,
    error,
    isLoading,
    reload,
    change,
  } = useLoaded(key, (signal) => listPorts(key, signal), { version: refreshVersion })
  useLoadingMark(isLoading)
  /**
   * The running actions. Maps each kind of action to the port on which it is running, or to the id of the
   * forwarded port.
   */
  const [busy, setBusy] = useState<Partial<Record<Work, number | string>>>({})

  // Holds one id for each kind of work, so a later action of the same kind takes over the mark. If
  // 3000 is starting and 5173 follows, the end of 3000 finds 5173 in held and leaves it. Clearing
  // without that check would enable the row of 5173 too early. run is called synchronously, within
  // the user's press.
  function during(work: Work, id: number | string, run: () => Promise<void>): void {
    setBusy((held) => ({ ...held, [work]: id }))
    run()
      .catch(showPortFailure)
      .finally(() => setBusy((held) => (held[work] === id ? { ...held, [work]: undefined } : held)))
  }

  // Shows the result at once and then lets the reload bring in the host's own list.
  function setForwards(next: (forwards: PortForward[]) => PortForward[]): void {
    change((held) => ({ ...held, forwards: next(held.forwards) }))
    void reload()
  }

  /**
   * Returns the path for opening a forwarded port. If the host no longer forwards the port, reloads the list.
   */
  async function enter(id: string): Promise<string | undefined> {
    try {
      const { enterPath } = await withClient(key, (client) => client.enterPortForward(id))
      return enterPath
    } catch (failure) {
      // Other failures go on to during, which reports them.
      if (!hasCode(failure, 'forward_not_found')) throw failure
      void reload()
      return undefined
    }
  }

  async function openEntry(enterPath: string | undefined): Promise<void> {
    // A missing path while browserForwardAvailable is true makes warnUnavailable give the message
    // about the host's own address instead of the advice to update.
    if (!server.browserForwardAvailable || !enterPath) return warnUnavailable(server)
    await openAwaitedUrl(joinEndpointPath(server.endpoint, enterPath), 'openExternal')
  }

  // The error is withheld while loading, so an old message doesn't stay up during a retry.
  return {
    ports,
    error: isLoading || error === undefined ? undefined : portErrorText(error),
    busy,
    read: () => void reload(),
    start: (targetPort: number) =>
      during('starting', targetPort, async () => {
        const { forward, enterPath } = await withClient(key, (client) => client.startPortForward(targetPort))
        // Drops a held entry with the same id or the same target port, so that repeating a start
        // doesn't list a port twice. A held forward a for 3000 is replaced if the host answers
        // with forward b for 3000. The list changes before the page opens, so the forward is shown
        // even if opening fails.
        setForwards((forwards) => [
          ...forwards.filter((held) => held.id !== forward.id && held.targetPort !== forward.targetPort),
          forward,
        ])
        await openEntry(enterPath)
      }),
    open: ({ id }: PortForward) => {
      if (!server.browserForwardAvailable) return warnUnavailable(server)
      during('opening', id, async () => {
        const enterPath = await enter(id)
        // No path usually means that the forward is gone and enter is already reloading the list,
        // so there is no warning.
        if (enterPath) await openEntry(enterPath)
      })
    },
    copyForwardLink: ({ id }: PortForward) => {
      if (!server.browserForwardAvailable) return warnUnavailable(server)
      const readLink = async () => {
        const enterPath = await enter(id)
        return enterPath && joinEndpointPath(server.endpoint, enterPath)
      }
      // Passes the promise instead of awaiting the link first, so the copy begins during the
      // user's press. Browsers can refuse clipboard access once that activation has expired.
      during('copying', id, () => copyAwaitedText(readLink(), t('Copied')))
    },
    copyRawAddress({ id, targetPort, listenPort }: PortForward) {
      const readAddress = async () => {
        // Sends a start request for the port again to obtain the connect ticket from the response.
        const { connectTicket } = await withClient(key, (client) => client.startPortForward(targetPort))
        return `${rawForwardAddress(new URL(server.endpoint).hostname, listenPort)}\n${connectTicket ?? ''}`
      }
      during('copying', id, () => copyAwaitedText(readAddress(), t('Connection details copied')))
    },
    stop: ({ id }: PortForward) =>
      during('stopping', id, async () => {
        await withClient(key, (client) => client.stopPortForward(id)).catch((failure: unknown) => {
          // If the host no longer has this forwarded port, there is nothing left to stop, so ignore that
          // error.
          if (!hasCode(failure, 'forward_not_found')) throw failure
        })
        // Also runs after an ignored forward_not_found, so a stale entry disappears.
        setForwards((forwards) => forwards.filter((held) => held.id !== id))
      }),
  }
}

/** Lists the ports. Retries once, because a lost connection is often restored quickly. */
async function listPorts(key: string, signal: AbortSignal): Promise<HostPorts> {
  const list = () => withClient(key, (client) => client.listPorts())
  try {
    return await list()
  } catch (failure) {
    if (!isHostConnectionError(failure)) throw failure
    await new Promise((resolve) => setTimeout(resolve, RETRY_AFTER_MS))
    // The caller may have cancelled during the wait, and then the second request isn't sent. If
    // that request fails, its error reaches the caller.
    signal.throwIfAborted()
    return list()
  }
}

/**
 * Explains why ports can't be opened: either the host is too old, or it is reached through a proxy, and then
 * an update wouldn't help.
 */
function warnUnavailable({ browserForwardAvailable }: RemoteServer): void {
  toast.warning(
    browserForwardAvailable
      ? t('Forwarded ports open only if this host has its own address.')
      : t("This host can't open its ports in a browser. Update it first."),
  )
}

const hasCode = (failure: unknown, code: string) =>
  failure instanceof RemoteRequestError && failure.code === code

function showPortFailure(failure: unknown): void {
  if (hasCode(failure, 'forward_browser_unavailable')) toast.warning(translateErrorMessage(failure))
  else if (failure instanceof RemoteRequestError) toast.danger(portErrorText(failure))
  else showFailure(failure)
}

function portErrorText(failure: unknown): string {
  if (failure instanceof RemoteRequestError) {
    // Checked before the status, so this code keeps its own message even if it comes with a 404.
    if (failure.code === 'ports_unavailable') return t("This host can't list its open ports.")
    if (failure.status === 404) return t("This host doesn't support port forwarding.")
  }
  return translateErrorMessage(failure)
}
