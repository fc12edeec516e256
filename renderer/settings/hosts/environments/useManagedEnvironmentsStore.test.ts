import { expect, it } from 'vitest'
import { remoteServers } from '../../../remote/servers/state.ts'
import { useManagedEnvironmentsStore } from './useManagedEnvironmentsStore.ts'

it('takes the projects of a deleted environment along: nothing leads there any more', async () => {
  const parent = { kind: 'connection' as const, connectionId: 'desk' }
  const desk = { desktopId: 'desk', label: 'Desk', endpoint: 'https://desk', accessToken: 'a', scopes: [] }
  const reached = (environmentId: string) => ({
    ...desk,
    connectionId: environmentId,
    desktopId: environmentId,
    transport: { kind: 'environment' as const, parent, environmentId },
  })
  const client = {
    setTokenLifecycle: () => undefined,
    getEnvironment: async (environmentId: string) => ({ environmentId, revision: 1 }),
    deleteEnvironment: async () => undefined,
  }
  remoteServers.setState({
    servers: [desk, reached('attic'), reached('cellar')],
    clientFactory: () => client as never,
  })
  await useManagedEnvironmentsStore.getState().deleteEnvironment(parent, 'attic')
  expect(remoteServers.getState().servers.map(({ desktopId }) => desktopId)).toEqual(['desk', 'cellar'])
})
