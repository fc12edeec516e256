import { expect, it, vi } from 'vitest'
import { DEFAULT_SHARED_SETTINGS } from '../../contracts/settings/sharedSettings.ts'
import { readSharedSettings } from '../../contracts/settings/sharedSettingsStore.ts'
import { setRemoteBridgeClient } from '../browserClient/boundHost.ts'
import { remoteServers } from '../servers/state.ts'
import { updateHostSettings } from './hostSettings.ts'

const client = vi.hoisted(() => ({ settings: vi.fn(), updateSettings: vi.fn() }))
vi.mock('../clients/withClient.ts', () => ({
  withClient: (_host: string, work: (found: typeof client) => unknown) => work(client),
}))

it("applies settings that a browser's host has changed itself", async () => {
  const installedPlugins = {
    oven: { version: '1', enabled: true, disabledSkillIds: [], disabledMcpServers: [] },
  }
  client.settings.mockResolvedValue({ ...DEFAULT_SHARED_SETTINGS, installedPlugins })
  remoteServers.setState({ runtime: { attic: { status: 'online', projects: [], threads: [] } } })
  setRemoteBridgeClient({ client: client as never, connectionKey: 'attic' })
  await updateHostSettings('attic', () => undefined)
  await vi.waitFor(() => expect(readSharedSettings().installedPlugins).toEqual(installedPlugins))
  expect(client.updateSettings).not.toHaveBeenCalled()
})
