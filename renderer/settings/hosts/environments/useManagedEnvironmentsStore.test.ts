/*
 * Runs the environments store against fake clients, supplied through the clientFactory of the
 * remote servers state. The tests check that deleting an environment also drops its server entry,
 * and that only identical simultaneous updates are merged.
 */
import { expect, it } from 'vitest'
import { remoteServers } from '../../../remote/servers/state.ts'
import { useManagedEnvironmentsStore } from './useManagedEnvironmentsStore.ts'

it('removes the host of a deleted environment from the client', async () => {
  const parent = { kind: 'connection' as const, connectionId: 'desk' }
  const desk = { desktopId: 'desk', label: 'Desk', endpoint: 'https://desk', accessToken: 'a', scopes: [] }
  // Builds the entry of a machine reached through desk, tied to its environment by the transport's
  // parent and environmentId.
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
  // Only the entry for attic goes. The parent and the other machine under it stay.
  expect(remoteServers.getState().servers.map(({ desktopId }) => desktopId)).toEqual(['desk', 'cellar'])
})

it('sends another change of an environment while one is running, unless both are identical', async () => {
  const patches: unknown[] = []
  let connect = () => {}
  // Keeps updates pending until connect is called, so the calls below overlap.
  const connected = new Promise<void>((resolve) => (connect = resolve))
  const client = {
    setTokenLifecycle: () => undefined,
    getEnvironment: async (environmentId: string) => ({ environmentId, revision: 1 }),
    async updateEnvironment(environmentId: string, { patch }: { patch: object }) {
      // Recorded before the wait, so a request shows up while it is still running.
      patches.push(patch)
      await connected
      return { environmentId, revision: 2 }
    },
  }
  const desk = { desktopId: 'desk', label: 'Desk', endpoint: 'https://desk', accessToken: 'a', scopes: [] }
  remoteServers.setState({ servers: [desk], clientFactory: () => client as never })
  const parent = { kind: 'connection' as const, connectionId: 'desk' }
  const { updateEnvironment } = useManagedEnvironmentsStore.getState()
  // Started without awaiting in between. The second 'running' repeats the first, so three calls
  // should send two patches.
  const changes = (['running', 'running', 'stopped'] as const).map((desired) =>
    updateEnvironment(parent, 'attic', { desired } as never),
  )
  // Must pass before connect is called, which proves that 'stopped' didn't wait for 'running' to
  // finish.
  await expect.poll(() => patches).toEqual([{ desired: 'running' }, { desired: 'stopped' }])
  connect()
  await Promise.all(changes)
})
