/*
 * Supplies made-up usage limits to the page by answering its requests for them in place of the
 * host. The accounts cover a normal state, a rate limit and a missing sign-in, and are built anew
 * for each answer, so that their times stay relative to the present.
 */
import type { ProviderUsageSnapshot } from '../../renderer/contracts/records/usage/usageSnapshot.ts'
import type { AppWindow } from '../harness/appWindow.ts'

const HOUR_MS = 3_600_000

const accounts = (): ProviderUsageSnapshot[] => {
  const now = Date.now()
  // Takes fractions and negative counts: `hours(0.3)` is 18 minutes from now, and `hours(-1)` is
  // an hour ago.
  const hours = (count: number) => now + count * HOUR_MS
  return [
    {
      providerId: 'claude',
      status: 'ok',
      plan: 'Max',
      authenticatedAs: 'ada@example.com',
      fetchedAt: now,
      windows: [
        { id: 'session-5h', label: 'Session', usedPercent: 62, resetsAt: hours(2.3) },
        { id: 'weekly', label: 'Weekly', usedPercent: 81, resetsAt: hours(70) },
        {
          id: 'weekly-opus',
          label: 'Opus',
          usedPercent: 34,
          resetsAt: hours(70),
          breakdown: [
            { label: 'bakery', used: 3.2, tokens: 120_000 },
            { label: 'tides', used: 1.1, tokens: 40_000 },
          ],
        },
        { id: 'extra', label: 'Extra', usedPercent: 32, used: 3.2, limit: 10, unit: 'usd', currency: 'USD' },
      ],
      credits: { balance: 12.5, currency: 'USD' },
    },
    {
      providerId: 'codex',
      status: 'rate-limited',
      rateLimitedUntil: hours(0.3),
      fetchedAt: hours(-1),
      windows: [{ id: 'session-5h', label: 'Session', usedPercent: 96, resetsAt: hours(1) }],
    },
    { providerId: 'qwen', status: 'auth-missing', fetchedAt: now, windows: [] },
  ]
}

/**
 * Makes the page show made-up accounts with usage limits, by replacing the host's answers. Doesn't work in a
 * desktop window, because Playwright can't intercept its requests.
 */
export async function showAccountLimits({ page, reload }: Pick<AppWindow, 'page' | 'reload'>): Promise<void> {
  await page.route('**/api/git/call', async (route) => {
    const { procedure } = (route.request().postDataJSON() ?? {}) as { procedure?: string }
    // Other procedures use the same address, so they must still reach the host. A request without
    // a body ends up here too, with an undefined procedure.
    if (procedure !== 'getProviderUsage' && procedure !== 'refreshProviderUsage') return route.fallback()
    await route.fulfill({ json: { result: { snapshots: accounts(), fromCache: false } } })
  })
  // The page may have loaded the real usage already. Reloading makes it ask again, now that the
  // route is in place.
  await reload()
}
