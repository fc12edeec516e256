import { afterEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { useAppStore } from '../app/store.ts'
import { testThread } from '../app/testStore.ts'
import { RendererMetadataCache } from '../persistence/rendererMetadataCache.ts'
import { useAppHydration } from './useAppHydration.ts'

afterEach(() => vi.unstubAllGlobals())

it('loads a browser client, which then stores its threads in the browser', async () => {
  vi.stubGlobal('quorvane', { arch: 'web', platform: 'linux', getThreadSnapshots: async () => [] })
  function Window() {
    const { initialLoading, runtimeSnapshotsReady } = useAppHydration({ prewarmFeatures: false })
    return <p>{initialLoading ? 'loading' : runtimeSnapshotsReady ? 'ready' : 'shown'}</p>
  }
  const screen = await render(<Window />)
  await expect.element(screen.getByText('ready')).toBeVisible()

  useAppStore.setState({ threads: [testThread('t1')] })
  await vi.waitFor(async () => {
    const cache = new RendererMetadataCache({ reportError: () => undefined })
    expect(await cache.read('quorvane-app-v2')).toMatchObject({ state: { threads: [{ id: 't1' }] } })
  })
})
