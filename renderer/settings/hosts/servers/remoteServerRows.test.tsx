/*
 * Renders the desktop row and the phone row of one host from the same store state and expects both
 * to show the error message of its connection.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { remoteServers } from '../../../remote/servers/state.ts'
import { RemoteServerPhoneRow } from './RemoteServerPhoneRow.tsx'
import { RemoteServerRow } from './RemoteServerRow.tsx'

it("shows a host's error in the list of hosts", async () => {
  const server = {
    desktopId: 'attic',
    label: 'Attic',
    endpoint: 'https://attic',
    accessToken: '',
    scopes: [],
  }
  const message = 'That machine has an older version of Quorvane.'
  remoteServers.setState({
    servers: [server],
    runtime: { attic: { status: 'error', message, projects: [], threads: [] } },
  })
  await render(
    <ul>
      <RemoteServerRow server={server} />
      <RemoteServerPhoneRow server={server} onPairAgain={() => {}} />
    </ul>,
  )
  // Each row contributes one match, so the count falls short if either of them drops the message.
  await expect.poll(() => page.getByText(message).elements()).toHaveLength(2)
})
