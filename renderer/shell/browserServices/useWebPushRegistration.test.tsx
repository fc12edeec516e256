/*
 * Checks the order of removal and registration in `useWebPushRegistration`. The mocked removal
 * stays pending until the test calls `end`, and notifications are turned on again meanwhile.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import type { RemoteServer } from '../../remote/servers/types.ts'
import { useWebPushRegistration } from './useWebPushRegistration.ts'
import { registerWebPush, unregisterWebPush } from './webPush.ts'

vi.mock('./webPush.ts', { spy: true })

it('waits until the previous push registration was removed before registering again', async () => {
  vi.clearAllMocks()
  let end = () => {}
  vi.mocked(unregisterWebPush).mockReturnValue(new Promise((resolve) => (end = resolve)))
  vi.mocked(registerWebPush).mockResolvedValue(true)
  useSharedSettingsStore.setState({ notificationsEnabled: false })
  const server = { desktopId: 'desk', endpoint: 'http://desk', accessToken: 'token' } as RemoteServer
  const { act } = await renderHook(() => useWebPushRegistration(server, true))
  // The removal must have started before the setting changes. Otherwise its update would be
  // outdated and skipped.
  await expect.poll(() => vi.mocked(unregisterWebPush).mock.calls).toHaveLength(1)
  await act(() => useSharedSettingsStore.setState({ notificationsEnabled: true }))
  // Polling can't show that a call doesn't happen, so give a wrongly early registration time to
  // appear.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(registerWebPush).not.toHaveBeenCalled()
  end()
  await expect.poll(() => vi.mocked(registerWebPush).mock.calls).toHaveLength(1)
})
