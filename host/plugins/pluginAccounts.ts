import { randomUUID } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { ProcedurePayload, ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import type { PluginAccount } from '../../renderer/contracts/records/extensions/plugin.ts'
import type { HostContext } from '../hostContext.ts'
import { notFound } from '../http/hostError.ts'
import { hasEnded, readSignIn } from '../mcp/signIn/storedSignIns.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { scanPlugins } from './scanPlugins.ts'

type StoredAccount = Pick<PluginAccount, 'id' | 'pluginName' | 'serverName' | 'label' | 'selected'> & {
  /**
   * The server's address at the time of the login. If it changes, the new server doesn't get the old token.
   */
  url: string
}
type Answer = ProcedureResult<'pluginAccounts'>

const ACCOUNTS = 'plugin-accounts'

const readAccounts = ({ store }: Pick<HostContext, 'store'>) =>
  readHostValue<StoredAccount[]>(store, ACCOUNTS) ?? []

/** Returns the account with which agents use a plugin's server. */
export function selectedPluginAccount(
  host: Pick<HostContext, 'store'>,
  pluginName: string,
  serverName: string,
  url: string,
): string | undefined {
  return readAccounts(host).find(
    (account) =>
      account.selected &&
      account.pluginName === pluginName &&
      account.serverName === serverName &&
      account.url === url,
  )?.id
}

export type PluginAccounts = ReturnType<typeof createPluginAccounts>

/** Manages several logins for each server of a plugin, one of which is selected. */
export function createPluginAccounts(host: HostContext) {
  const { secrets, store } = host
  const { signIns } = host.mcp
  /** The last login attempt of each account. Cancelling it also removes a new account. */
  const flows = new Map<string, { flowId: string; isNew: boolean }>()

  const targetOf = ({ url, id }: StoredAccount) => ({ url, account: id })
  const isOf = (account: StoredAccount, pluginName: string, serverName: string) =>
    account.pluginName === pluginName && account.serverName === serverName

  /** Saves the accounts. If none of a server's accounts is selected, selects the first. */
  function save(accounts: StoredAccount[]): void {
    const chosen = accounts.filter(
      (account, index) =>
        account.selected ||
        !accounts.some(
          (other, at) =>
            isOf(other, account.pluginName, account.serverName) &&
            other !== account &&
            (other.selected || at < index),
        ),
    )
    writeHostValue(
      store,
      ACCOUNTS,
      accounts.map((account) => ({ ...account, selected: chosen.includes(account) })),
    )
  }

  function describe(account: StoredAccount): PluginAccount {
    const { url: _url, ...known } = account
    const signIn = readSignIn(secrets, targetOf(account))
    return {
      ...known,
      status: !signIn ? 'disconnected' : hasEnded(signIn) ? 'expired' : 'connected',
      scopes: signIn?.tokens.scope?.split(' ').filter(Boolean) ?? [],
    }
  }

  const findAccount = (pluginName: string, serverName: string, id: string) =>
    readAccounts(host).find((each) => each.id === id && isOf(each, pluginName, serverName))

  function requireAccount(pluginName: string, serverName: string, id: string): StoredAccount {
    const account = findAccount(pluginName, serverName, id)
    if (account) return account
    throw notFound('This account no longer exists.')
  }

  function remove(account: StoredAccount): void {
    endFlow(account)
    signIns.signOut(targetOf(account))
    save(readAccounts(host).filter(({ id }) => id !== account.id))
  }

  /**
   * Removes accounts and their tokens. Throws while the key store is locked, because the tokens would stay.
   */
  function forget(accounts: readonly StoredAccount[]): void {
    if (accounts.length > 0) secrets.requireReadable()
    for (const account of accounts) remove(account)
  }

  function endFlow({ id }: StoredAccount) {
    const flow = flows.get(id)
    if (flow) signIns.cancel(flow.flowId)
    flows.delete(id)
    return flow
  }

  function cancel(account: StoredAccount): void {
    const wasNew = endFlow(account)?.isNew
    // Keep the account if its login was completed just before the user cancelled it.
    if (wasNew && !signIns.isSignedIn(targetOf(account))) remove(account)
  }

  /**
   * Removes a new account if its login fails, because the user can only remove accounts that are logged in.
   */
  function follow(account: StoredAccount, flowId: string, isNew: boolean): void {
    flows.set(account.id, { flowId, isNew: isNew || flows.get(account.id)?.isNew === true })
    const ended = signIns.wait(flowId).then(({ status }) => {
      if (flows.get(account.id)?.flowId !== flowId) return
      if (status === 'error') cancel(account)
      else flows.delete(account.id)
    })
    ignoreFailure(ended)
  }

  async function begin(
    action: Extract<ProcedurePayload<'pluginAccounts'>, { action: 'begin' }>,
  ): Promise<Omit<Answer, 'accounts'>> {
    const { pluginName, serverName, label, accountId } = action
    // A project's plugins come with its files, which are untrusted and could send the user to any server. So
    // only allow logins for the user's own plugins.
    const plugin = scanPlugins(host.dataDir, undefined).find(({ name }) => name === pluginName)
    const entry = plugin?.mcpServers.find(({ name }) => name === serverName)?.entry
    if (!entry || entry.type === 'stdio') throw notFound('This plugin has no such server to sign in to.')
    const known = accountId === undefined ? undefined : requireAccount(pluginName, serverName, accountId)
    const account = {
      ...(known ?? { id: randomUUID(), selected: false }),
      pluginName,
      serverName,
      label,
      url: entry.url,
    }
    save([...readAccounts(host).filter(({ id }) => id !== account.id), account])
    const authorization = await signIns.begin(targetOf(account), entry.headers)
    if (authorization.status === 'redirect') follow(account, authorization.flowId, !known)
    if (authorization.status === 'error' && !known) {
      remove(account)
      return { authorization }
    }
    return { accountId: account.id, authorization }
  }

  // If the host stops during the login of a new account, that account is left over. Remove it here.
  if (secrets.isReadable()) {
    const accounts = readAccounts(host)
    const signedIn = accounts.filter((account) => signIns.isSignedIn(targetOf(account)))
    if (signedIn.length < accounts.length) save(signedIn)
  }

  async function run(action: ProcedurePayload<'pluginAccounts'>): Promise<Answer> {
    let more: Omit<Answer, 'accounts'> = {}
    if (action.action === 'begin') more = await begin(action)
    else if (action.action === 'logout') {
      const account = findAccount(action.pluginName, action.serverName, action.accountId)
      // Another window may have removed the account already.
      forget(account ? [account] : [])
    } else if (action.action !== 'list') {
      const account = requireAccount(action.pluginName, action.serverName, action.accountId)
      if (action.action === 'cancel') cancel(account)
      else
        save(
          readAccounts(host).map((other) =>
            isOf(other, account.pluginName, account.serverName)
              ? { ...other, selected: other.id === account.id }
              : other,
          ),
        )
    }
    const accounts = readAccounts(host).filter(({ pluginName }) => pluginName === action.pluginName)
    return { accounts: accounts.map(describe), ...more }
  }

  return {
    run,
    /** Deletes the logins of a plugin that was removed, because the user could no longer see them. */
    forget: (pluginName: string) =>
      forget(readAccounts(host).filter((account) => account.pluginName === pluginName)),
    /** Call when an update has renamed a plugin. */
    rename(former: string, pluginName: string): void {
      save(
        readAccounts(host).map((account) =>
          account.pluginName === former ? { ...account, pluginName } : account,
        ),
      )
    },
  }
}
