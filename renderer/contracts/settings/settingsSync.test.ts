/*
 * Runs `SettingsSync` between a simulated host, which keeps `document`, and a simulated window,
 * which keeps `local`. Tests compare what the window reads with the writes that the host received.
 * Through `answers` they delay or refuse reads and writes, and `storeElsewhere` plays the part of
 * another window. Timers are simulated, so a retry happens only when a test advances the time, and
 * advancing by 0 lets pending promises continue.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { SettingsHost } from './ports.ts'
import { rebaseWrite } from './settingsWrite.ts'
import { SettingsSync } from './settingsSync.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from './sharedSettings.ts'

/** Creates a host that answers when the test wants it to, and a window that syncs its settings with it. */
function setUp(stored: Partial<SharedSettings> = {}) {
  let document: unknown = { ...DEFAULT_SHARED_SETTINGS, ...stored }
  // Starts from the defaults instead of `stored`, so that a test can see whether the stored values
  // have been loaded.
  let local = DEFAULT_SHARED_SETTINGS
  let tellChange = () => {}
  const written: Partial<SharedSettings>[] = []
  // Looked up at each call, so a test can replace an answer midway, or set it to undefined to get
  // the normal behavior back.
  const answers: { read?: () => Promise<unknown>; write?: () => Promise<unknown> } = {}
  const host: SettingsHost = {
    getSharedSettings: () => answers.read?.() ?? Promise.resolve(document),
    async setSharedSettings(write) {
      // Recorded before the answer, so that refused and unfinished writes are counted too.
      written.push(write)
      // A refusal throws here, before `document` is replaced, so the host's settings stay as they
      // were.
      await answers.write?.()
      // Uses the document as it is after the wait, so that changes stored in the meantime aren't
      // overwritten.
      document = { ...(document as SharedSettings), ...rebaseWrite(write, document as SharedSettings) }
    },
    setAgentSecretSetting: () => Promise.resolve(),
    onSharedSettingsChanged(listener) {
      tellChange = listener
      return () => {}
    },
  }
  const sync = new SettingsSync(
    {
      read: () => local,
      write: (change) => {
        local = { ...local, ...change }
      },
    },
    () => host,
  )
  return {
    sync,
    written,
    answers,
    // A function, because `local` is replaced by a new object with each change.
    read: () => local,
    storeElsewhere(change: Partial<SharedSettings>) {
      // Stored before the listener is called, because the listener may read the settings at once.
      document = { ...(document as SharedSettings), ...change }
      tellChange()
    },
  }
}

const refuse = () => Promise.reject(new Error('Refused'))

// Must run before `setUp`, so that timers started by the sync are simulated ones.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('applies changes made before the stored settings were loaded', async () => {
  const { sync, written, read } = setUp({ dismissedPromotions: ['old'], locale: 'de' })
  // Builds the list from the settings that it is given. Only the host knows `old` at this point,
  // so the final list shows whether the change was combined with the loaded one.
  sync.change((settings) => ({ dismissedPromotions: [...settings.dismissedPromotions, 'new'] }))
  const flushed = sync.flush()
  // Writing now would be premature, because the window doesn't know yet what the host has stored.
  // The flush is therefore awaited only after `start`.
  expect(written).toEqual([])
  await sync.start()
  await flushed
  expect(read()).toMatchObject({ dismissedPromotions: ['old', 'new'], locale: 'de' })
  expect(written).toMatchObject([{ dismissedPromotions: ['old', 'new'] }])
  // `toMatchObject` ignores additional properties, so this checks separately that a setting which
  // the window didn't change isn't sent.
  expect(written[0]).not.toHaveProperty('locale')
})

it("writes nothing while the stored settings can't be read, and tries again later", async () => {
  const { sync, written, answers, read } = setUp({ locale: 'de' })
  answers.read = refuse
  // Resolves even though the read is refused; the failure only reaches callers that require
  // success, as below.
  await sync.start()
  sync.change(() => ({ themeMode: 'light' }))
  await expect(sync.flush({ requireSuccess: true })).rejects.toThrow('Refused')
  expect(written).toEqual([])

  answers.read = undefined
  // Within these 30 seconds the read is tried again. The local theme change has to survive the
  // load that follows.
  await vi.advanceTimersByTimeAsync(30_000)
  expect(read()).toMatchObject({ locale: 'de', themeMode: 'light' })
})

it('makes callers wait for the stored settings until a read succeeds', async () => {
  const { sync, answers, read } = setUp({ locale: 'de' })
  answers.read = refuse
  // Reads the locale at the moment the wait ends, so ending it after a failed read would give the
  // default instead of `de`. The test never calls `start`, so waiting must be enough to get the
  // settings loaded.
  const seen = sync.whenHydrated().then(() => read().locale)
  await vi.advanceTimersByTimeAsync(5000)
  answers.read = undefined
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await seen).toBe('de')
})

it('reverts a rejected change, except for settings that were changed again meanwhile', async () => {
  const { sync, answers, read } = setUp({ scrollSpeed: 3 })
  await sync.start()
  let refuseNow = () => {}
  answers.write = () => new Promise((_resolve, reject) => (refuseNow = () => reject(new Error('Refused'))))
  sync.change(() => ({ scrollSpeed: 8, themeMode: 'light' }))
  const flushed = sync.flush()
  // Lets the write begin, which sets `refuseNow`. Before that, calling it would do nothing and the
  // flush would never end.
  await vi.advanceTimersByTimeAsync(0)
  // Changed while the write is pending, so the refusal may take back the speed of 8 but not this
  // newer theme.
  sync.change(() => ({ themeMode: 'system' }))
  refuseNow()
  await flushed
  expect(read()).toMatchObject({ scrollSpeed: 3, themeMode: 'system' })
})

it('throws instead of reverting a rejected change if the caller requires success', async () => {
  const { sync, answers, written, read } = setUp()
  await sync.start()
  answers.write = refuse
  sync.change(() => ({ scrollSpeed: 8 }))
  const flushed = sync.flush({ requireSuccess: true })
  // Joins the write that is already running, as the count of one write shows. It resolves despite
  // the refusal, because it doesn't require success itself.
  const joined = sync.flush()
  await expect(flushed).rejects.toThrow('Refused')
  await joined
  // The refused value stays in the window, since the caller has been told and decides what happens
  // to it.
  expect(read().scrollSpeed).toBe(8)
  expect(written).toHaveLength(1)
})

it('waits until one write has finished before it starts the next', async () => {
  const { sync, answers, written } = setUp()
  await sync.start()
  // Collects one function per write, in order, so that the test can finish each write separately.
  const finish: (() => void)[] = []
  answers.write = () => new Promise<void>((resolve) => finish.push(resolve))
  sync.change(() => ({ scrollSpeed: 8 }))
  const first = sync.flush()
  await vi.advanceTimersByTimeAsync(0)
  sync.change(() => ({ scrollSpeed: 9 }))
  // Both calls wait for the same pending change, so they must lead to one more write, not two.
  const second = Promise.all([sync.flush(), sync.flush()])
  await vi.advanceTimersByTimeAsync(0)
  expect(written.map((settings) => settings.scrollSpeed)).toEqual([8])
  finish[0]?.()
  await first
  // The second write has to start before `finish[1]` exists. Otherwise the optional call would be
  // skipped and `second` would never resolve.
  await vi.advanceTimersByTimeAsync(0)
  finish[1]?.()
  await second
  expect(written.map((settings) => settings.scrollSpeed)).toEqual([8, 9])
})

it("applies another window's changes without losing this window's own", async () => {
  const { sync, answers, read, storeElsewhere } = setUp()
  await sync.start()
  // Simulates a read that starts before the window writes its change, and ends after it. The old value in its
  // answer must not replace the new one.
  let answerLate = (_document: unknown) => {}
  answers.read = () => new Promise((resolve) => (answerLate = resolve))
  storeElsewhere({ locale: 'fr' })
  // Lets the read begin, so that `answerLate` belongs to it.
  await vi.advanceTimersByTimeAsync(0)
  sync.change(() => ({ scrollSpeed: 9 }))
  await sync.flush()
  answers.read = undefined
  answerLate({ ...DEFAULT_SHARED_SETTINGS, scrollSpeed: 2 })
  await vi.advanceTimersByTimeAsync(0)
  expect(read().scrollSpeed).toBe(9)

  // A new notification leads to a fresh read, which must bring the other window's locale and still
  // contain the 9 that was written before.
  storeElsewhere({ locale: 'ja' })
  await vi.advanceTimersByTimeAsync(0)
  expect(read()).toMatchObject({ scrollSpeed: 9, locale: 'ja' })
})

it('keeps changes from two windows to the same group of settings, in any order', async () => {
  const { sync, read, storeElsewhere } = setUp()
  await sync.start()
  const { usage } = DEFAULT_SHARED_SETTINGS
  const changed = { ...usage, showInSidebar: false, autoRefresh: false }
  const changeMine = (change: Partial<typeof usage>) =>
    sync.change((settings) => ({ usage: { ...settings.usage, ...change } }))
  // Not flushed yet when the other window's change arrives, so the two changes to `usage` must be
  // merged in this window.
  changeMine({ showInSidebar: false })
  storeElsewhere({ usage: { ...usage, autoRefresh: false } })
  await vi.advanceTimersByTimeAsync(0)
  expect(read().usage).toEqual(changed)
  changeMine({ showEstimatedCost: true })
  await sync.flush()
  // Changes nothing and only notifies the window, which then reads back what the host made of the
  // write.
  storeElsewhere({})
  await vi.advanceTimersByTimeAsync(0)
  expect(read().usage).toEqual({ ...changed, showEstimatedCost: true })
})

it("doesn't send the credentials of agents to the host", async () => {
  // The host has the key stored, so the window may come across it when it loads the settings.
  const { sync, written } = setUp({ agentSettings: { cursor: { sdkApiKey: 'secret', runtime: 'sdk' } } })
  await sync.start()
  sync.change(({ agentSettings }) => ({
    agentSettings: { cursor: { ...agentSettings.cursor, runtime: 'cli' } },
  }))
  await sync.flush()
  expect(written).toMatchObject([{ agentSettings: { cursor: { runtime: 'cli' } } }])
  // Searches the whole text, because the comparison above would accept additional fields, wherever
  // they are.
  expect(JSON.stringify(written)).not.toContain('secret')
})
