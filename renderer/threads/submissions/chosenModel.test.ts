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

it('keeps the model that was chosen for the next message over a reload, until that is sent', async () => {
  const before = await openWindow(swift)
  before.choose(wise)
  const after = await openWindow(swift)
  expect(after.shown()).toEqual(wise)
  await expect(after.send(Promise.reject(new Error('Offline')))).rejects.toThrow('Offline')
  const later = await openWindow(swift)
  expect(later.shown()).toEqual(wise)
  await later.send()
  expect((await openWindow(swift)).shown()).toEqual(swift)
})

it.each([
  ['was taken back', [wise, swift], swift, swift],
  ['gave way to another one', [wise, { model: 'old' }], swift, { model: 'old' }],
  ['came with another crew', [{ ...wise, crew }], swift, swift],
  ['gave way to a crew', [wise, { model: 'old', crew }], swift, swift],
  ['is older than what another device has sent', [wise], { model: 'old' }, { model: 'old' }],
])('shows what holds where a choice %s', async (_what, choices: ThreadConfig[], told, shown) => {
  const before = await openWindow(swift)
  for (const choice of choices) before.choose(choice)
  expect((await openWindow(told)).shown()).toEqual(shown)
})

it('keeps a choice that follows what another device has sent in place of the one before', async () => {
  const first = await openWindow(swift)
  first.choose(wise)
  const second = await openWindow({ model: 'old' })
  second.choose(swift)
  expect((await openWindow({ model: 'old' })).shown()).toEqual(swift)
})

it('forgets a choice once the thread has gone on with another model', async () => {
  const first = await openWindow(swift)
  first.choose(wise)
  await (await openWindow({ model: 'old' })).send()
  expect((await openWindow(swift)).shown()).toEqual(swift)
})

it('shows what another window has sent in place of what was chosen here before', async () => {
  const main = await openWindow(swift)
  main.choose(wise)
  const own = await openWindow(swift)
  own.choose({ model: 'old' })
  main.look()
  expect(main.shown()).toEqual({ model: 'old' })
  own.choose({ model: 'new' })
  await own.send()
  main.hear({ model: 'new' })
  main.look()
  expect(main.shown()).toEqual({ model: 'new' })
})

it('keeps what was chosen here after another window has chosen, too', async () => {
  const main = await openWindow(swift)
  main.choose(wise)
  const own = await openWindow(swift)
  own.choose({ model: 'new' })
  main.choose({ model: 'old' })
  expect((await openWindow(swift)).shown()).toEqual({ model: 'old' })
})

it('lets the model be changed back once a message from the queue has brought the other one to the host', async () => {
  const window = await openWindow(swift)
  window.choose(wise)
  window.hear(wise)
  window.look()
  window.hear({ model: 'old' })
  expect(window.shown()).toEqual({ model: 'old' })
  window.hear(wise)
  window.choose(swift)
  expect((await openWindow(wise)).shown()).toEqual(swift)
})

it('keeps the model that was chosen again while an agent at work is yet to take the one that was sent', async () => {
  const window = await openWindow(wise)
  window.hear(wise)
  window.choose(swift)
  await window.send()
  window.choose(wise)
  window.look()
  window.hear(swift)
  window.look()
  expect(window.shown()).toEqual(wise)
})

it('lets a model be chosen where nothing can be stored', async () => {
  const full = vi.spyOn(storage, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  const window = await openWindow(swift)
  window.choose(wise)
  window.look()
  expect(window.shown()).toEqual(wise)
  full.mockRestore()
})
