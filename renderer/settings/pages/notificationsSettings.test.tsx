/*
 * Checks that the notification settings explain how to install the app when the browser offers no
 * notifications to a page outside the home screen.
 */
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import { NotificationsSettings } from './NotificationsSettings.tsx'

vi.mock('../../runtime/clientRuntime.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  isRemoteHttpWebsocketTransport: () => true,
}))

it('tells iPhone users to add the app to the home screen to get notifications', async () => {
  // A missing `Notification`, a touch screen and `standalone` set to false together imitate an
  // iPhone browser tab.
  vi.stubGlobal('Notification', undefined)
  vi.spyOn(navigator, 'maxTouchPoints', 'get').mockReturnValue(5)
  Object.defineProperty(navigator, 'standalone', { value: false, configurable: true })
  await render(<NotificationsSettings />)
  await expect.element(page.getByText('To get notifications, press Share')).toBeVisible()
})
