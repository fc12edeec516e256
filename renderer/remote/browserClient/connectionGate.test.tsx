import { beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { installBrowserClientRuntime } from '../../runtime/clientRuntime.ts'
import { runKeyedAction } from '../keyedActions.ts'
import { PAIRING_LINK_ACTION } from '../pairing/pairingLink.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServerStatus } from '../servers/types.ts'
import { BrowserRemoteConnectionGate } from './BrowserRemoteConnectionGate.tsx'
import { selectBrowserBridgeDesktop } from './selectBoundServer.ts'

installBrowserClientRuntime({})

/** Sets the paired hosts, by name. A host without a token can't be used until that is restored. */
function setHosts(hosts: Record<string, { status: RemoteServerStatus; accessToken?: string }>) {
  const names = Object.keys(hosts)
  remoteServers.setState({
    servers: names.map((desktopId) => ({
      desktopId,
      label: desktopId,
      endpoint: `https://${desktopId}`,
      accessToken: hosts[desktopId]!.accessToken ?? 'token',
      scopes: [],
    })),
    runtime: Object.fromEntries(
      names.map((name) => [name, { status: hosts[name]!.status, projects: [], threads: [] }]),
    ),
  })
}
const note = page.getByRole('textbox')

beforeEach(() => {
  remoteServers.setState({ chosenDesktopId: null })
  setHosts({})
})

it('asks the user to pair a host, and shows the page once a host is online', async () => {
  const onPair = vi.fn()
  await render(
    <BrowserRemoteConnectionGate onPair={onPair}>
      <input />
    </BrowserRemoteConnectionGate>,
  )
  await page.getByRole('button').click()
  expect(onPair).toHaveBeenCalledOnce()
  setHosts({ desk: { status: 'connecting', accessToken: '' } })
  await expect.element(page.getByRole('button')).not.toBeInTheDocument()
  await expect.element(note).not.toBeInTheDocument()
  setHosts({ desk: { status: 'online' } })
  await expect.element(note).toBeVisible()
})

it('hides the request for a pairing link while a link is being paired', async () => {
  await render(<BrowserRemoteConnectionGate fallback="Not paired">Paired</BrowserRemoteConnectionGate>)
  const prompt = page.getByText('Not paired')
  await expect.element(prompt).toBeVisible()
  let endPairing = () => {}
  const action = runKeyedAction(PAIRING_LINK_ACTION, () => new Promise<void>((end) => (endPairing = end)))
  await expect.element(prompt).not.toBeInTheDocument()
  endPairing()
  await action
  await expect.element(prompt).toBeVisible()
})

it('resets the page when the user switches to another host', async () => {
  setHosts({ desk: { status: 'online' }, laptop: { status: 'online' } })
  await render(
    <BrowserRemoteConnectionGate>
      <input />
    </BrowserRemoteConnectionGate>,
  )
  await note.fill('for the desk')
  setHosts({ desk: { status: 'offline' }, laptop: { status: 'online' } })
  selectBrowserBridgeDesktop('desk')
  await expect.element(note).toHaveValue('for the desk')
  selectBrowserBridgeDesktop('laptop')
  await expect.element(note).toHaveValue('')
})
