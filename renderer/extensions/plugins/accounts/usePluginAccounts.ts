/*
 * Keeps the account list of a plugin's servers and offers the actions that change it. Signing in,
 * signing out and selecting hand their work to one runner, which admits a single operation and
 * turns a thrown error into a message. Each action replaces the list with the one in the host's
 * answer. A sign-in that needs a browser then opens the address, waits for the flow to end and
 * reloads the list. Cancelling stays outside the runner and reaches the running sign-in through
 * the waiting account and the shared marks.
 */
import { useRef, useState } from 'react'
import type { PluginAccount, PluginEntry } from '../../../contracts/records/extensions/plugin.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { openAwaitedUrl } from '../../../runtime/values/links.ts'
import { acceptSignInAddress } from '../../mcp/acceptSignInAddress.ts'
import { usePluginHost } from '../host/pluginHost.tsx'

/**
 * 'unknown' means that the list isn't there yet. 'disconnected' covers a server without a selected
 * account as well as a selected account with another status than 'connected'.
 */
export type PluginServerState = 'connecting' | 'unknown' | 'connected' | 'disconnected'
type Pending = { serverName: string; kind: 'connect' | 'disconnect' }

export type PluginAccounts = ReturnType<typeof usePluginAccounts>

/**
 * Manages the sign-ins to one plugin's servers. Only one operation runs at a time, but a running sign-in can
 * be cancelled.
 */
export function usePluginAccounts(plugin: PluginEntry) {
  const host = usePluginHost()
  const { name: pluginName, root, source, mcpServers } = plugin
  const [pending, setPending] = useState<Pending>()
  const [error, setError] = useState<string>()
  // Set only while a begun sign-in can still be cancelled. Its two fields are spread into the
  // cancel request.
  const [waiting, setWaiting] = useState<{ serverName: string; accountId: string }>()
  // A ref, because a second call in the same render would still read the old state, and a running
  // operation must see a cancellation at once.
  const marks = useRef({ isBusy: false, isCancelled: false })
  // For a project's plugin, or one that has only stdio servers, the loading key below is false
  // instead of the name and folder.
  const hasAccounts = source !== 'project' && mcpServers.some(({ entry }) => entry.type !== 'stdio')

  const {
    value: accounts,
    change: setAccounts,
    reload,
  } = useLoaded<readonly PluginAccount[]>(
    hasAccounts && [pluginName, root],
    async () => (await host.pluginAccounts({ action: 'list', pluginName })).accounts,
  )

  // Without an account id, this finds the server's selected account. The result is also undefined
  // while the list is still loading.
  const findAccount = (serverName: string, accountId?: string) =>
    accounts?.find(
      (account) =>
        account.serverName === serverName && (accountId ? account.id === accountId : account.selected),
    )

  // Drops the call silently if another operation is running. The text of a thrown error is never
  // shown: the user sees the failure message that the caller passes.
  async function run(next: Pending, failure: string, work: () => Promise<void>): Promise<void> {
    if (marks.current.isBusy) return
    // Resets both marks, so that an earlier cancellation doesn't hide a failure of this operation.
    marks.current = { isBusy: true, isCancelled: false }
    setPending(next)
    setError(undefined)
    try {
      await work()
    } catch {
      // The list may contain an account that another window has signed out, so reload it.
      await reload()
      // Cancelling can make the sign-in end with an error, which the user shouldn't see as a
      // failure.
      if (!marks.current.isCancelled) setError(failure)
    }
    marks.current.isBusy = false
    setWaiting(undefined)
    setPending(undefined)
  }

  function connect(serverName: string, label?: string, fresh = false, accountId?: string): void {
    if (!host.canStartOauth) return
    const failure = t('Signing in to {serverName} failed.', { serverName })
    void run({ serverName, kind: 'connect' }, failure, async () => {
      // A fresh sign-in ignores known accounts, so the request carries no account id. With a blank
      // label it is then named after the server, while a known account keeps its label.
      const known = fresh ? undefined : findAccount(serverName, accountId)
      const answer = await host.pluginAccounts({
        action: 'begin',
        pluginName,
        serverName,
        label: label?.trim() || known?.label || serverName,
        ...(known && { accountId: known.id }),
      })
      setAccounts(answer.accounts)
      // Must come before the wait below, or the user couldn't cancel while the browser is open.
      if (answer.accountId) setWaiting({ serverName, accountId: answer.accountId })
      const { authorization } = answer
      if (!authorization || authorization.status === 'error') throw new Error(failure)
      if (authorization.status === 'redirect') {
        await openAwaitedUrl(acceptSignInAddress(authorization.authorizationUrl, serverName))
        const ended = await host.waitMcpServerOauth(authorization.flowId)
        // Reloads before the status is checked, so the list is current after a failed flow too.
        await reload()
        if (ended.status === 'error') throw new Error(failure)
      } else await reload()
    })
  }

  function disconnect(serverName: string, accountId?: string): void {
    const account = findAccount(serverName, accountId)
    if (!account) return
    const failure = t('Signing out of {serverName} failed.', { serverName })
    void run({ serverName, kind: 'disconnect' }, failure, async () => {
      const logout = { action: 'logout', pluginName, serverName, accountId: account.id } as const
      setAccounts((await host.pluginAccounts(logout)).accounts)
    })
  }

  // Uses the kind 'connect', so the server shows as connecting during the change.
  function select({ serverName, id: accountId }: PluginAccount): void {
    const failure = t("The account of {serverName} wasn't changed.", { serverName })
    void run({ serverName, kind: 'connect' }, failure, async () => {
      const answer = await host.pluginAccounts({ action: 'select', pluginName, serverName, accountId })
      setAccounts(answer.accounts)
    })
  }

  function cancel(): void {
    if (!waiting) return
    const { serverName } = waiting
    // Marked before the request is sent, because the sign-in may fail before the host answers it.
    marks.current.isCancelled = true
    host
      .pluginAccounts({ action: 'cancel', pluginName, ...waiting })
      .catch(() => setError(t("The sign-in to {serverName} wasn't cancelled.", { serverName })))
  }

  return {
    accounts: accounts ?? [],
    stateFor(serverName: string): PluginServerState {
      // Comes first, so a server that is signing in again shows as connecting even if its account
      // is still connected.
      if (pending?.kind === 'connect' && pending.serverName === serverName) return 'connecting'
      if (!accounts) return 'unknown'
      return findAccount(serverName)?.status === 'connected' ? 'connected' : 'disconnected'
    },
    /**
     * Whether the user can sign in to the server. False for servers with a fixed key, and for plugins of a
     * project.
     */
    isRemoteServer: (serverName: string) =>
      source !== 'project' &&
      mcpServers.some(
        ({ name, entry }) =>
          name === serverName &&
          entry.type !== 'stdio' &&
          !Object.keys(entry.headers).some((header) => header.toLowerCase() === 'authorization'),
      ),
    isBusy: pending !== undefined,
    isPending: (serverName: string) => pending?.serverName === serverName,
    canBegin: host.canStartOauth,
    canCancel: waiting !== undefined,
    connect,
    disconnect,
    select,
    cancel,
    error,
  }
}
