/*
 * Shows the accounts for a plugin's servers and lets the user add, choose, renew and sign out of
 * them. The components hold no account data: they read everything from the `accounts` object and
 * call its methods, and the one piece of local state is the name being typed for a new account.
 * Its `isBusy` flag disables the actions of all rows at once. The connect button at the end is
 * independent of this and gets its state and handlers from its parent.
 */
import { useState } from 'react'
import type { PluginAccount, PluginEntry } from '../../../contracts/records/extensions/plugin.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'
import { PluginDetailSection } from '../page/PluginDetailSection.tsx'
import type { PluginAccounts, PluginServerState } from './usePluginAccounts.ts'

type Props = { plugin: PluginEntry; accounts: PluginAccounts }

/** Shows the accounts with which the plugin's servers are used. */
export function PluginAccountsSection({ plugin, accounts }: Props) {
  // Servers of type 'stdio' have no accounts here. If a plugin has no others, the whole section
  // disappears, including its title.
  const servers = plugin.mcpServers.filter(({ entry }) => entry.type !== 'stdio')
  if (servers.length === 0) return null
  // Canceling and the error appear once below all servers, because `accounts` holds them for the
  // plugin and not per server.
  return (
    <PluginDetailSection
      title={t('Accounts')}
      description={t(
        'Sign in once, and every agent can use the server. You can keep several accounts and use one of them.',
      )}
    >
      {servers.map(({ name }) => (
        <div key={name} className="space-y-2 py-2">
          <h3 className="text-sm">{name}</h3>
          {accounts.isRemoteServer(name) ? (
            <ServerAccounts serverName={name} accounts={accounts} />
          ) : (
            <p className="text-xs text-muted">{t('This server needs no sign-in.')}</p>
          )}
        </div>
      ))}
      {accounts.canCancel && (
        <Button size="sm" variant="secondary" onPress={accounts.cancel}>
          {t('Cancel sign-in')}
        </Button>
      )}
      <FormError text={accounts.error} />
    </PluginDetailSection>
  )
}

/**
 * Shows one server's part of the list, since `accounts.accounts` covers all servers of the plugin.
 * Where no sign-in can begin, a hint takes the place of the form, but the existing accounts stay
 * listed.
 */
function ServerAccounts({ serverName, accounts }: { serverName: string; accounts: PluginAccounts }) {
  // Each server has its own instance of this component, so a name typed for one doesn't show up at
  // another.
  const [label, setLabel] = useState('')
  const { isBusy, canBegin } = accounts
  function add(): void {
    // Repeats the conditions of the disabled button, because the Enter key calls this function
    // without going through the button. A name of nothing but spaces is refused.
    if (isBusy || !label.trim()) return
    // The true marks a new account. Signing in again, further below, passes false and the id of
    // the existing account instead.
    accounts.connect(serverName, label, true)
    // Clears the field at once, without waiting for the outcome of the sign-in.
    setLabel('')
  }
  return (
    <>
      <ul className="divide-y divide-separator">
        {accounts.accounts
          .filter((account) => account.serverName === serverName)
          .map((account) => (
            <AccountRow key={account.id} account={account} accounts={accounts} />
          ))}
      </ul>
      {canBegin ? (
        <div className="flex items-end gap-2">
          <TextField
            className="flex-1"
            label={t('Name of a new account at {serverName}', { serverName })}
            maxLength={120}
            isDisabled={isBusy}
            value={label}
            onChange={setLabel}
            onEnter={add}
          />
          <Button variant="secondary" isDisabled={isBusy || !label.trim()} onPress={add}>
            {t('Add account')}
          </Button>
        </div>
      ) : (
        <p className="text-xs text-muted">{t('Sign in on that machine instead.')}</p>
      )}
    </>
  )
}

/**
 * Which buttons appear depends on the account and on `canBegin`. Signing out is offered wherever
 * the account is connected, but signing in again needs a host that can begin it. An expired
 * account with `canBegin` false that is in use therefore has no button at all.
 */
function AccountRow({ account, accounts }: { account: PluginAccount; accounts: PluginAccounts }) {
  const { id, serverName, label, status, selected, scopes } = account
  const { isBusy, canBegin } = accounts
  const isConnected = status === 'connected'
  // Any status other than 'connected' and 'expired' reads as "Not connected".
  const stateText = isConnected ? t('Connected') : status === 'expired' ? t('Expired') : t('Not connected')
  // An account that isn't in use shows the "Use" button even when it isn't connected, but
  // disabled. An empty list of scopes joins to an empty string, which is why `||` leads to "not
  // specified".
  return (
    <li className="flex flex-wrap items-center gap-2 py-2">
      <div className="min-w-0 flex-1 text-xs text-muted">
        <p className="flex items-center gap-2">
          <span className="truncate text-sm text-foreground">{label}</span>
          {selected && <SettingsBadge>{t('In use')}</SettingsBadge>}
        </p>
        <p>{stateText}</p>
        <p className="truncate">
          {t('Permissions: {scopes}', { scopes: scopes.join(', ') || t('not specified') })}
        </p>
      </div>
      {!selected && (
        <Button
          size="sm"
          variant="ghost"
          isDisabled={isBusy || !isConnected}
          onPress={() => accounts.select(account)}
        >
          {t('Use')}
        </Button>
      )}
      {(isConnected || canBegin) && (
        <Button
          size="sm"
          variant="secondary"
          isDisabled={isBusy}
          onPress={() =>
            isConnected ? accounts.disconnect(serverName, id) : accounts.connect(serverName, label, false, id)
          }
        >
          {isConnected ? t('Sign out') : t('Sign in again')}
        </Button>
      )}
    </li>
  )
}

type ConnectProps = {
  state: PluginServerState
  /**
   * The id of the element that names the button for assistive technology. It takes precedence over
   * the visible label.
   */
  labelledBy: string
  isPending: boolean
  isDisabled: boolean
  onConnect: () => void
  onDisconnect: () => void
}

/**
 * Signs in or out depending on `state`, which the parent has to update, as the button remembers
 * nothing. A press while 'connecting' would call `onConnect` again, so it is up to the parent to
 * pass `isPending` or `isDisabled` during that time.
 */
export function PluginServerConnectButton(props: ConnectProps) {
  const { state, labelledBy, isPending, isDisabled, onConnect, onDisconnect } = props
  const isConnected = state === 'connected'
  return (
    // When connected, the button's label is the status, so the tooltip explains what the button does.
    <Tooltip isDisabled={!isConnected} content={t('Sign out')}>
      <Button
        size="sm"
        variant="ghost"
        aria-labelledby={labelledBy}
        isPending={isPending}
        isDisabled={isDisabled}
        onPress={isConnected ? onDisconnect : onConnect}
      >
        {isConnected && <span aria-hidden className="size-1.5 rounded-full bg-success" />}
        {isConnected ? t('Connected') : state === 'connecting' ? t('Connecting…') : t('Connect')}
      </Button>
    </Tooltip>
  )
}
