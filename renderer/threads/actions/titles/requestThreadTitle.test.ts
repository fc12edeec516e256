import { expect, it, onTestFinished, vi } from 'vitest'
import { testAgent, testCapabilities } from '../../../agents/testAgent.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import { startFakeHost, stopFakeHosts } from '../testActions.ts'
import { requestThreadTitle } from './requestThreadTitle.ts'

it("titles a thread from OpenCode's terminal with the model that is set there now", async () => {
  onTestFinished(stopFakeHosts)
  const opencode = (model: string) =>
    testAgent('opencode', testCapabilities([model], { supportsOneShot: true }))
  const host = startFakeHost({
    refreshAgentStatuses: () => ({ windows: [opencode('own/large')], wsl: [], fromCache: false }),
    generateTitle: () => ({ title: 'Mend the login' }),
  })
  useAppStore.setState({
    threads: [testThread('t1', { agentKind: 'opencode', config: { model: 'default' }, title: 'Mend' })],
  })
  requestThreadTitle('t1', testProject('p1').location, [opencode('opencode/free')], 'Mend', 'Mend')
  await vi.waitFor(() =>
    expect(host.called('generateTitle')).toMatchObject([{ selection: { model: 'own/large' } }]),
  )
})
