/*
 * Renders the accounts section in a browser with the real `usePluginAccounts` and a simulated
 * host. The host's list changes behind the page's back, and the test then checks that a failed
 * action leads to a fresh list and an error text.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import { PluginEntrySchema } from '../../../contracts/records/extensions/plugin.ts'
import { type PluginHost, PluginHostProvider } from '../host/pluginHost.tsx'
import { PluginAccountsSection } from './PluginAccountsSection.tsx'
import { usePluginAccounts } from './usePluginAccounts.ts'

/**
 * The server has to be of type 'http', because the section leaves out 'stdio' servers.
 */
const plugin = PluginEntrySchema.parse({
  name: 'till',
  root: '/plugins/till',
  source: 'user',
  manifest: {},
  skills: [],
  mcpServers: [{ name: 'register', entry: { type: 'http', url: 'https://till.example/mcp' } }],
})

/**
 * The hook is called inside a component so that it runs below the provider and finds the simulated
 * host.
 */
const Section = () => <PluginAccountsSection plugin={plugin} accounts={usePluginAccounts(plugin)} />

it('removes an account from the list when it turns out that another window has signed it out', async () => {
  const accountOf = (label: string) => ({
    id: label,
    pluginName: 'till',
    serverName: 'register',
    label,
    status: 'connected' as const,
    selected: label === 'Work',
    scopes: [],
  })
  // Reassigned later: the host reads this variable at each 'list' call.
  let accounts = [accountOf('Work'), accountOf('Home')]
  const host = {
    canStartOauth: true,
    async pluginAccounts({ action }) {
      if (action !== 'list') throw new Error('This account is gone.')
      return { accounts }
    },
  } satisfies Partial<PluginHost>
  await render(
    <PluginHostProvider host={host as unknown as PluginHost}>
      <Section />
    </PluginHostProvider>,
  )
  await expect.element(page.getByText('Home')).toBeVisible()
  // Changed only after "Home" is visible, so the page still offers an account that the host no
  // longer has.
  accounts = [accountOf('Work')]
  // "Work" is in use and has no such button, so this one belongs to "Home".
  await page.getByRole('button', { name: 'Use', exact: true }).click()
  await expect.element(page.getByText('Home')).not.toBeInTheDocument()
  await expect.element(page.getByText("The account of register wasn't changed.")).toBeVisible()
})
