/*
 * Checks how machine keys map to settings keys while the page is bound to `desk`. The binding is
 * module state, so it is cleared after each test.
 */
import { afterEach, expect, it } from 'vitest'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { setRemoteBridgeClient } from './boundHost.ts'
import { settingsMachineKey } from './settingsMachineKey.ts'

afterEach(() => setRemoteBridgeClient(undefined))

it('in a browser, treats only the host of the page as the local machine', () => {
  setRemoteBridgeClient({ client: {} as RemoteHostClient, connectionKey: 'desk' })
  // The second key keeps its environment when its host becomes `local`. The last two must come
  // back unchanged.
  const keys = ['remote:desk', 'remote:desk/wsl:Debian', 'remote:attic', 'local']
  expect(keys.map(settingsMachineKey)).toEqual(['local', 'local/wsl:Debian', 'remote:attic', 'local'])
})
