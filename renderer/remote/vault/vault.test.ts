/*
 * Runs the token vault against an in-memory IndexedDB, with several tabs simulated in one process.
 * A tab is a fresh set of module instances, while the database and the locks are globals that the
 * tabs share, so what one tab learns about another's writes has to come through the vault.
 * Sessions are plain objects that hold the tokens a client would use. The tests compare those with
 * what a tab reads back from the vault after commits, refreshes and an upgrade of the database.
 */
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { RefreshOutcome } from '../../runtime/client/tokenRefresh.ts'
import { connectionSubject } from './tokenSubject.ts'
import type { TokenOwner } from './tokenOwner.ts'

// Replace this module, because it imports a large part of the client, which every simulated window would load
// again.
vi.mock('../../frame/telemetry/crashReporting.ts', () => ({ captureRendererException: vi.fn() }))

const subject = connectionSubject('desk')

/** Simulates another tab, with its own modules but the same database and locks. */
async function openWindow() {
  // Without the reset, the imports would return cached modules, and two tabs would share their
  // in-memory state. Both imports follow the same reset, so `tokenOwner.ts` works with the very
  // `vaultTokens.ts` instance that is returned here.
  vi.resetModules()
  const tokens = await import('./vaultTokens.ts')
  const { persistRefreshedTokens, runTokenRefreshExclusive } = await import('./tokenOwner.ts')
  return { ...tokens, persistRefreshedTokens, runTokenRefreshExclusive }
}
type Tab = Awaited<ReturnType<typeof openWindow>>

function session(refreshToken: string, accessToken = 'old'): TokenOwner {
  let tokens = { accessToken, refreshToken } as ReturnType<TokenOwner['current']>
  return {
    subject,
    bearerConnectionKey: 'desk',
    isCurrent: () => true,
    canAdopt: () => true,
    current: () => tokens,
    // Ignores `isDurable`. A token that `next` contains as undefined still overwrites the old one.
    apply: (next) => (tokens = { ...tokens, ...next }),
  }
}

/** A replacement for the browser's locks, which the simulated tabs share. */
function fakeLocks() {
  const tails = new Map<string, Promise<unknown>>()
  return {
    request(name: string, _options: unknown, task: () => Promise<unknown>) {
      // Each task starts once the previous one with the same name has settled. The stored tail
      // swallows rejections, so a failed task doesn't block the next, while its caller still
      // receives the error through `run`.
      const run = (tails.get(name) ?? Promise.resolve()).then(task)
      tails.set(
        name,
        run.catch(() => undefined),
      )
      return run
    },
  }
}

beforeEach(() => {
  // A new factory gives each test an empty database. Tabs have to be opened after this, within the
  // test.
  vi.stubGlobal('indexedDB', new IDBFactory())
  vi.stubGlobal('navigator', { locks: fakeLocks() })
})
afterEach(() => void vi.unstubAllGlobals())

const commit = (tab: Tab, expected: string | null, refreshToken?: string) =>
  tab.commitVaultTokens({ subject, expected, refreshToken, isCurrent: () => true })

async function storedToken(tab: Tab) {
  // Passing the connection key as well makes the result include the access token.
  const stored = await tab.readVaultTokens(subject, 'desk')
  if (stored.status !== 'ok') throw new Error(stored.status)
  return stored
}

it('uses a single encryption key when two tabs start at the same time', async () => {
  // Open the tabs one after the other, because a reset during another tab's imports could mix
  // their modules.
  const [a, b] = [await openWindow(), await openWindow()]
  await Promise.all([
    commit(a, null, 'from a'),
    b.writeRefreshTokenToVault(connectionSubject('pc'), 'from b'),
  ])
  // Each tab reads what the other one wrote, which only works if both encrypted with the same key.
  expect((await storedToken(b)).refreshToken).toBe('from a')
  expect(await a.readVaultTokens(connectionSubject('pc'))).toMatchObject({ refreshToken: 'from b' })
})

it("encrypts stored tokens with a key that can't be exported", async () => {
  const tab = await openWindow()
  await commit(tab, null, 'secret')
  const database = await new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open('quorvane-token-vault')
    request.onsuccess = () => resolve(request.result)
  })
  const records = await new Promise<Record<string, unknown>[]>((resolve) => {
    const request = database.transaction('records').objectStore('records').getAll()
    request.onsuccess = () => resolve(request.result)
  })
  // One record holds the encryption key and the other the refresh token. `commit` passes no
  // `bearer`, so there is no access token record.
  expect(records).toHaveLength(2)
  for (const { cryptoKey, data } of records) {
    if (cryptoKey) expect((cryptoKey as CryptoKey).extractable).toBe(false)
    else expect(new TextDecoder().decode(data as ArrayBuffer)).not.toContain('secret')
  }
})

it('refuses to replace a token that the writer has not read', async () => {
  const tab = await openWindow()
  expect(await commit(tab, null, 'first')).toBe('committed')
  // Null means that the writer knows of no stored token. That was true for `first`, but is
  // outdated now. Passing the slot that was just read lets `second` through.
  expect(await commit(tab, null, 'late')).toBe('conflict')
  const { refreshToken, refreshSlot } = await storedToken(tab)
  expect(refreshToken).toBe('first')
  expect(await commit(tab, refreshSlot, 'second')).toBe('committed')
  expect((await storedToken(tab)).refreshToken).toBe('second')
})

describe('two tabs that refresh the same token', () => {
  /** A host that accepts each refresh token only once. */
  function strictHost() {
    let valid = 'r0'
    let count = 0
    return {
      count: () => count,
      async exchange(refreshToken: string | undefined) {
        // The delay gives the other tab time to ask for the lock while this exchange is still
        // running.
        await new Promise((resolve) => setTimeout(resolve, 5))
        if (refreshToken !== valid) throw new Error('refused')
        // The count rises before the token is built, so exchanging `r0` yields `r1` together with
        // `a1`.
        valid = `r${++count}`
        return { accessToken: `a${count}`, accessTokenExpiresAt: '', refreshToken: valid }
      },
    }
  }

  /** Refreshes the tokens like the host's client does. */
  const refresh = (tab: Tab, owner: TokenOwner, host: ReturnType<typeof strictHost>) => {
    // Read this before waiting for the lock. If the access token differs once the lock is held,
    // another tab's tokens were adopted: the second tab starts with `old`, finds `a1`, and returns
    // without contacting the host.
    const refused = owner.current().accessToken
    return tab.runTokenRefreshExclusive(owner, async (): Promise<RefreshOutcome> => {
      const { accessToken, refreshToken } = owner.current()
      if (accessToken && accessToken !== refused) return { accessToken }
      const tokens = await host.exchange(refreshToken)
      await tab.persistRefreshedTokens(owner, tokens)
      return tokens
    })
  }

  it('both stay signed in, and the vault stores the newest tokens', async () => {
    const host = strictHost()
    const [a, b] = [await openWindow(), await openWindow()]
    await commit(a, null, 'r0')
    const [one, other] = [session('r0'), session('r0')]
    await Promise.all([refresh(a, one, host), refresh(b, other, host)])
    // A second exchange would have sent the used token `r0` and been refused.
    expect(host.count()).toBe(1)
    expect(one.current()).toEqual({ accessToken: 'a1', refreshToken: 'r1' })
    expect(other.current()).toEqual(one.current())

    // Now refresh in the other order. Tab `b` can only do that if it has really adopted the new refresh token
    // from tab `a`.
    await refresh(b, other, host)
    // Tab `b` has exchanged `r1` for `r2`. Tab `a` still holds `a1`, so it adopts `a2` and `r2`
    // from the vault instead of sending `r1`.
    await refresh(a, one, host)
    expect(one.current()).toEqual({ accessToken: 'a2', refreshToken: 'r2' })
    expect(await storedToken(a)).toMatchObject({ refreshToken: 'r2', accessToken: 'a2' })
  })
})

it('keeps the refresh token when the host sends no new one', async () => {
  const tab = await openWindow()
  await commit(tab, null, 'r0')
  const owner = session('r0')
  await tab.persistRefreshedTokens(owner, { accessToken: 'a1' })
  expect(owner.current()).toEqual({ accessToken: 'a1', refreshToken: 'r0' })
  expect(await storedToken(tab)).toMatchObject({ refreshToken: 'r0', accessToken: 'a1' })
})

it('writes nothing for a session that has ended', async () => {
  const tab = await openWindow()
  await commit(tab, null, 'new pairing')
  // The check at the start of `persistRefreshedTokens` ends the call before it applies or commits
  // anything.
  await tab.persistRefreshedTokens({ ...session('r0'), isCurrent: () => false }, { accessToken: 'a1' })
  expect((await storedToken(tab)).refreshToken).toBe('new pairing')
})

it('keeps tokens in memory on pages without the Web Crypto API', async () => {
  // Stub this before opening the tab, so that its modules never see the real API.
  vi.stubGlobal('crypto', {})
  const tab = await openWindow()
  const owner = session('r0')
  // Adopting returns early when the vault is unavailable, and the refreshed tokens are applied
  // before any attempt to store them. The session therefore gets `r1` regardless of the vault.
  await tab.runTokenRefreshExclusive(owner, () =>
    tab.persistRefreshedTokens(owner, { accessToken: 'a1', refreshToken: 'r1' }),
  )
  expect(owner.current()).toEqual({ accessToken: 'a1', refreshToken: 'r1' })
  expect(await tab.readVaultTokens(subject)).toEqual({ status: 'unavailable' })
})

it('reopens the database after another tab has upgraded it', async () => {
  const tab = await openWindow()
  await commit(tab, null, 'kept')
  await new Promise<void>((resolve) => {
    // Requesting version 2 sends a version change event to the tab's open connection, whose
    // handler closes it. If it stayed open, the upgrade would be blocked and this promise would
    // never resolve.
    const request = indexedDB.open('quorvane-token-vault', 2)
    request.onsuccess = () => {
      request.result.close()
      resolve()
    }
  })
  // The handler also discarded the old handle, so this read opens a new connection. The vault
  // requests no particular version, so it accepts version 2.
  expect((await storedToken(tab)).refreshToken).toBe('kept')
})
