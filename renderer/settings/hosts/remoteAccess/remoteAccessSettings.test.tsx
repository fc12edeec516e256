/*
 * Renders the settings page against a fake bridge whose pairing query reports that remote access
 * is off because its port is taken. Turning it on is refused with the same error and turning it
 * off succeeds, so the test goes from the shown reason through a failed retry to switching it off.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { RemoteAccessSettings } from './RemoteAccessSettings.tsx'

const taken = { code: 'port_in_use', message: 'Port 4801 is already taken.' }
/**
 * Vitest moves the mock factories above the other statements, so the array that they use is
 * hoisted with them.
 */
const calls = vi.hoisted(() => [] as unknown[])
vi.mock('../environments/deferred.ts', () => ({ HostEnvironmentsSection: () => null }))
vi.mock('../../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  async callHost(name: string, payload?: { enabled: boolean }) {
    if (name === 'getRemoteAccessPairing') return { status: 'disabled', failure: taken }
    calls.push(payload)
    // The code marks the error as a taken port, and the message supplies the port number that the
    // page shows.
    if (payload?.enabled) throw Object.assign(new Error(taken.message), taken)
    return { status: 'disabled' }
  },
}))

it("shows why remote access couldn't start, and lets the user turn it off", async () => {
  calls.splice(0)
  await render(<RemoteAccessSettings />)
  const alert = page.getByRole('alert')
  const text = 'Port 4801 is already taken. Free it, then try again.'
  await expect.element(alert).toHaveTextContent(text)
  await alert.getByRole('button', { name: 'Retry' }).click()
  // Polls because the click can resolve before the request has been recorded.
  await expect.poll(() => calls).toEqual([{ enabled: true }])
  await expect.element(alert).toHaveTextContent(text)
  const toggle = page.getByRole('switch', { name: 'Remote access' })
  await expect.element(toggle).toBeEnabled()
  await expect.element(toggle).toBeChecked()
  ;(toggle.element() as HTMLElement).click()
  await expect.element(alert).not.toBeInTheDocument()
  expect(calls).toEqual([{ enabled: true }, { enabled: false }])
})
