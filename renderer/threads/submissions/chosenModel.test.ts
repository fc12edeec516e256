/*
 * Checks how a model chosen for a thread's next message survives a reload, moves between windows
 * and ends once it is sent or outdated. All windows share `stored`, while each `openWindow` call
 * loads fresh modules with their own app state, so a second call acts as a reload or as another
 * window. Earlier windows stay usable. A window adopts what others stored only in `look`, which
 * opening runs once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'

const stored = new Map<string, string>()
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => void stored.set(key, text),
  removeItem: (key: string) => void stored.delete(key),
}
vi.mock('../../state/persistence/webStorage.ts', () => ({ webStorage: () => storage }))

const swift = { model: 'swift', effort: 'low' }
/**
 * Lacks an effort on purpose: adopting it over `swift` must also clear `low`, or `toEqual` fails.
 */
const wise = { model: 'wise' }
const crew = { version: 1 as const, name: 'Bakers', policy: 'crew-only' as const, roles: [] }

/** Opens a window whose composer shows the thread with the host's config. */
async function openWindow(config: ThreadConfig) {
  vi.resetModules()
  const { showChat, threadOf } = await import('../actions/testActions.ts')
  const { applyThreadConfigChange } = await import('../actions/input/applyThreadConfigChange.ts')
  const { withThreadConfigSubmission } = await import('../actions/input/withThreadConfigSubmission.ts')
  const { takeOverChosenModel } = await import('./chosenModel.ts')
  const { useAppStore } = await import('../../state/app/store.ts')
  showChat({ config })
  const shown = () => threadOf('t1')!.config
  const look = () => takeOverChosenModel('t1')
  look()
  return {
    look,
    shown,
    choose: (chosen: ThreadConfig) => applyThreadConfigChange('t1', chosen),
    send: (answer = Promise.resolve()) => withThreadConfigSubmission('t1', shown(), () => answer),
    hear: (config: ThreadConfig) =>
      useAppStore
        .getState()
        .updateThreadRuntime('t1', { status: 'idle', attention: 'none', canResumeWithConfig: false, config }),
  }
}

beforeEach(() => stored.clear())
afterEach(() => void vi.resetModules())

it('keeps the model chosen for the next message after a reload, until that message is sent', async () => {
  const before = await openWindow(swift)
  before.choose(wise)
  const after = await openWindow(swift)
  expect(after.shown()).toEqual(wise)
  // A refused message must leave the choice in storage, which takes the function that
  // `forgetSentModel` returns.
  await expect(after.send(Promise.reject(new Error('Offline')))).rejects.toThrow('Offline')
  const later = await openWindow(swift)
  expect(later.shown()).toEqual(wise)
  await later.send()
  expect((await openWindow(swift)).shown()).toEqual(swift)
})

// A stored choice applies only while the thread shows the model it replaced. In the last case,
// `wise` was stored as replacing `swift`, but the reopened thread shows `old`, so `old` stays.
it.each([
  ['was reverted', [wise, swift], swift, swift],
  ['was replaced by another one', [wise, { model: 'old' }], swift, { model: 'old' }],
  ['was made together with another crew', [{ ...wise, crew }], swift, swift],
  ['was replaced by a crew', [wise, { model: 'old', crew }], swift, swift],
  ['is older than a message from another device', [wise], { model: 'old' }, { model: 'old' }],
])(
  'after a reload, shows $3 if the choice of a model %s',
  async (_what, choices: ThreadConfig[], told, shown) => {
    const before = await openWindow(swift)
    for (const choice of choices) before.choose(choice)
    expect((await openWindow(told)).shown()).toEqual(shown)
  },
)

it('keeps a choice that was made after another device had sent a different model', async () => {
  const first = await openWindow(swift)
  first.choose(wise)
  const second = await openWindow({ model: 'old' })
  // This window didn't adopt `wise`, so the new entry replaces `old`. Had it kept `swift` as the
  // replaced model, choosing `swift` would count as a revert and store nothing.
  second.choose(swift)
  expect((await openWindow({ model: 'old' })).shown()).toEqual(swift)
})

it('forgets a choice once a message has been sent with another model', async () => {
  const first = await openWindow(swift)
  first.choose(wise)
  // Sending `old` clears the entry because it differs from the replaced `swift`, although it isn't
  // the chosen `wise` either.
  await (await openWindow({ model: 'old' })).send()
  expect((await openWindow(swift)).shown()).toEqual(swift)
})

it('replaces an older choice with the model that another window has chosen or sent', async () => {
  const main = await openWindow(swift)
  main.choose(wise)
  const own = await openWindow(swift)
  own.choose({ model: 'old' })
  main.look()
  expect(main.shown()).toEqual({ model: 'old' })
  own.choose({ model: 'new' })
  await own.send()
  main.hear({ model: 'new' })
  // The other window's send emptied the storage, so this drops the adopted `old`.
  main.look()
  expect(main.shown()).toEqual({ model: 'new' })
})

it('keeps a model that was chosen after another window had chosen one', async () => {
  const main = await openWindow(swift)
  main.choose(wise)
  const own = await openWindow(swift)
  own.choose({ model: 'new' })
  main.choose({ model: 'old' })
  expect((await openWindow(swift)).shown()).toEqual({ model: 'old' })
})

it('lets the user choose the earlier model again after a queued message has used the new one', async () => {
  const window = await openWindow(swift)
  window.choose(wise)
  window.hear(wise)
  window.look()
  window.hear({ model: 'old' })
  expect(window.shown()).toEqual({ model: 'old' })
  window.hear(wise)
  // The earlier `look` has forgotten the delivered choice, so this one is stored as replacing
  // `wise`. With the old entry still known, returning to `swift` would store nothing.
  window.choose(swift)
  expect((await openWindow(wise)).shown()).toEqual(swift)
})

it('keeps a newly chosen model while the host still reports the one that was sent before', async () => {
  const window = await openWindow(wise)
  window.hear(wise)
  window.choose(swift)
  await window.send()
  window.choose(wise)
  // The host's last report, `wise`, equals the new choice but dates from before it. Only a report
  // that differs from the one noted when choosing can count as delivery.
  window.look()
  window.hear(swift)
  window.look()
  expect(window.shown()).toEqual(wise)
})

it("can change the model even if the browser's storage is full", async () => {
  const full = vi.spyOn(storage, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  const window = await openWindow(swift)
  window.choose(wise)
  // The failed write must leave no trace in `known`; otherwise the empty storage would look like a
  // choice sent elsewhere, and `wise` would be dropped.
  window.look()
  expect(window.shown()).toEqual(wise)
  full.mockRestore()
})
