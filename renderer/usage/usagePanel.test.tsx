/*
 * Tests the usage panel in a real browser against a fake desktop host. `installHost` keeps the
 * sign-in state and answers usage requests from it, so a sign-in in the panel changes what the
 * next read returns. `showPanel` limits the panel to the providers under test. Install the host
 * before rendering, because the panel reads usage through the global host object. The stores are
 * shared by the tests, so snapshots and the preferred provider are reset before each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import { DEFAULT_SHARED_SETTINGS } from '../contracts/settings/sharedSettings.ts'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import {
  ProviderUsageAnswerSchema,
  type ProviderUsageRequest,
  type ProviderUsageSnapshot,
} from '../contracts/records/usage/usageSnapshot.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import '../theme/theme.css'
import { UsageProviderRow } from './panel/UsageProviderRow.tsx'
import { useProviderUsageStore } from './snapshots/useProviderUsageStore.ts'
import { UsagePanel } from './UsagePanel.tsx'
import { USAGE_PROVIDER_ROWS } from './usageProviders.ts'
import { useUsagePanelStore } from './useUsagePanelStore.ts'

const HOUR_MS = 3_600_000

/** Installs a desktop host whose accounts report these limits, and lets the user sign in. */
function installHost(accounts: Record<string, Partial<ProviderUsageSnapshot>>) {
  // Shared by all of the host's methods below. It is changed in place, so later snapshots and
  // login states see the new value.
  const signedIn: Record<string, boolean> = {}
  // A request without provider ids returns all accounts.
  const snapshots = ({ providerIds }: ProviderUsageRequest = {}) =>
    Object.entries(accounts)
      .filter(([providerId]) => providerIds?.includes(providerId) ?? true)
      .map(([providerId, account]) => {
        const isMissing = account.status === 'auth-missing' && !signedIn[providerId]
        // Any status other than a missing sign-in is reported as ok. It is spread last below, so
        // that the account's original status can't override it after a sign-in.
        const status = isMissing ? 'auth-missing' : 'ok'
        return { providerId, windows: [], fetchedAt: Date.now(), ...account, status }
      })
  // Parsing with the real schema makes a test fail if its fake data doesn't fit the contract.
  const answer = vi.fn(async (request?: ProviderUsageRequest) =>
    ProviderUsageAnswerSchema.parse({ snapshots: snapshots(request), fromCache: false }),
  )
  const signIn = (providerId: string, ok: boolean) => {
    if (ok) signedIn[providerId] = true
    return { ok }
  }
  let endLogin = (_ok: boolean) => {}
  // The promise runs its callback at once, so `endLogin` already points to the resolver when the
  // host is built. The login stays pending until a test finishes or cancels it.
  const login = new Promise<boolean>((resolve) => (endLogin = resolve))
  const host = {
    platform: 'linux',
    getProviderUsage: answer,
    refreshProviderUsage: answer,
    getUsageLoginState: async () => ({ stored: signedIn }),
    startUsageLogin: async ({ providerId }: { providerId: string }) => signIn(providerId, await login),
    cancelUsageLogin: vi.fn(async () => endLogin(false)),
    submitUsageApiKey: async ({ providerId, apiKey }: { providerId: string; apiKey: string }) =>
      signIn(providerId, apiKey === 'good key'),
    // Signing out brings back the missing sign-in for accounts that started with that status.
    clearUsageLogin: async ({ providerId }: { providerId: string }) => {
      signedIn[providerId] = false
    },
  }
  globalThis.quorvane = host as never
  // The arrow function reads `endLogin` when called and ends the login successfully.
  return { host, finishLogin: () => endLogin(true) }
}

beforeEach(() => {
  useProviderUsageStore.setState({ snapshots: {} })
  useUsagePanelStore.setState({ preferredProviderId: null })
})
// Restores real timers even if a test fails midway.
afterEach(() => void vi.useRealTimers())

/** Renders the panel for a host that only reports the usage of these providers. */
async function showPanel(...ids: string[]) {
  // Disables the other providers through the settings, so the panel shows just the rows a test
  // names.
  const others = USAGE_PROVIDER_ROWS.filter((row) => !ids.includes(row.id)).map((row) => row.id)
  const usage = { ...DEFAULT_SHARED_SETTINGS.usage, disabledProviders: others }
  useSharedSettingsStore.setState({ usage })
  await render(<UsagePanel />)
}
/**
 * Returns a polling assertion, because the row's text changes only after asynchronous reads.
 */
const textOf = (id: string) =>
  expect.poll(() => document.querySelector(`[data-usage-provider-id="${id}"]`)?.textContent)
const button = (name: string) => page.getByRole('button', { name, exact: true })

it('shows limits, a forecast, and an up-to-date countdown to the reset', async () => {
  // 84.5 hours are 3 days, 12 hours and 30 minutes, shown as "3d 12h". 83.5 of the week's 168
  // hours have passed. At 80% used, the limit runs out after 83.5 / 0.8 = 104.4 hours, about 20.9
  // hours from now.
  const resetsAt = Date.now() + 84.5 * HOUR_MS
  installHost({ claude: { windows: [{ id: 'weekly', label: 'Week', usedPercent: 80, resetsAt }] } })
  // Fakes intervals alone, because the polling assertions still need working timeouts.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  await showPanel('claude', 'codex')
  await textOf('claude').toContain('3d 12h · 80%')
  await textOf('claude').toMatch(/Runs out in 2[01]h/)
  await textOf('codex').toContain('No usage data yet')
  // Moves the clock to exactly two hours before the reset. The interval must then fire for the
  // panel to read the new time.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(resetsAt - 2 * HOUR_MS)
  vi.advanceTimersByTime(30_000)
  await textOf('claude').toContain('2h · 80%')
  clock.mockRestore()
})

it('signs in with an API key, keeps a rejected key in the field, and signs out', async () => {
  const windows = [{ id: 'weekly', label: 'Week', usedPercent: 5 }]
  installHost({ kimi: { status: 'auth-missing', windows: [] }, zai: { windows } })
  await showPanel('kimi', 'zai')
  const field = page.getByLabelText('Kimi Code API key')
  const save = button('Save')
  // A key of spaces counts as empty, so it can't be saved.
  await field.fill('   ')
  await expect.element(save).toBeDisabled()
  await field.fill('bad key')
  await save.click()
  await expect.element(save).toBeEnabled()
  await expect.element(field).toHaveValue('bad key')
  // The host accepts just the exact text 'good key', so this passes only if the spaces are trimmed
  // before sending.
  await field.fill(' good key ')
  await save.click()
  // The account is now ok but has neither limits nor credits, which gives this text.
  await textOf('kimi').toContain('No limits reported')
  await button('Sign out of Kimi Code').click()
  await expect.element(field).toHaveValue('')
})

it("keeps the buttons of a provider's row enabled when the row can't be dragged", async () => {
  await render(
    <UsageProviderRow
      id="claude"
      label="Claude"
      index={0}
      collapsed
      draggable={false}
      snapshot={undefined}
      refreshing={false}
      onRefresh={() => {}}
      onToggleCollapse={() => {}}
    />,
  )
  // Wait for the next frame, because the row gets its attributes only after the first render.
  await new Promise(requestAnimationFrame)
  const usable = page.getByRole('button', { name: 'Refresh the usage of Claude', disabled: false })
  await expect.element(usable.first()).toBeVisible()
  await expect.poll(() => page.getByRole('button').elements()).toHaveLength(3)
})

it('cancels a sign-in if the user closes its page, but not once the sign-in has succeeded', async () => {
  const { host } = installHost({ copilot: { status: 'auth-missing' } })
  await showPanel('copilot')
  await button('Sign in').click()
  await expect.poll(() => usePanelStore.getState().browserOverlayOpen).toBe(true)
  usePanelStore.getState().setBrowserOverlayOpen(false)
  // Cancelling resolves the pending login with false, so the provider stays signed out and the
  // button can be used again.
  await expect.element(button('Sign in')).toBeEnabled()
  expect(host.cancelUsageLogin).toHaveBeenCalledOnce()

  // A promise settles once, so the second attempt needs a new host with a fresh login and an
  // unused cancel mock.
  const second = installHost({ copilot: { status: 'auth-missing' } })
  await button('Sign in').click()
  second.finishLogin()
  await expect.element(button('Sign out of GitHub Copilot')).toBeVisible()
  // The page also closes after a successful sign-in, and that closing must not count as a
  // cancellation.
  expect(usePanelStore.getState().browserOverlayOpen).toBe(false)
  expect(second.host.cancelUsageLogin).not.toHaveBeenCalled()
})
