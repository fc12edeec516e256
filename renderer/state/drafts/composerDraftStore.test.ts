import { beforeEach, expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../testWebStorage.ts'
import type { ClientDraftDatabase, FailedLocalCheckpoint } from './clientDraftDatabase.ts'
import { ComposerDraftStore } from './composerDraftStore.ts'
import type { DraftContent } from './draftContent.ts'
import { draftRecordName } from './draftRecord.ts'

let texts: Map<string, string>
let submissions: Map<string, FailedLocalCheckpoint>
let lastId: number

beforeEach(() => {
  texts = new Map()
  submissions = new Map()
  lastId = 0
})

const text = (...words: string[]): DraftContent => ({
  segments: words.length > 0 ? [{ kind: 'text', content: words.join(' ') }] : [],
  attachments: [],
})
const wordsOf = (content: DraftContent | null | undefined): string[] =>
  (content?.segments ?? []).flatMap((segment) =>
    segment.kind === 'text' ? segment.content.split(/\s+/) : [],
  )
const stored = (owner = 't') => JSON.parse(texts.get(draftRecordName('thread', owner)) ?? 'null')
const storedWords = () => wordsOf(stored()?.content)
const model = (name: string) => ({ agentKind: 'codex', model: name })

/** Simulates a window. All windows of a browser share storage, the lock and the saved submissions. */
function openWindow(overrides: { storage?: Storage; database?: null; onSaveFailure?: () => void } = {}) {
  const database: ClientDraftDatabase = {
    registerWindow: () => undefined,
    onWindowHide: () => () => undefined,
    withWriteLock: (write) => {
      const turn = lock.then(() => write((record) => submissions.set(record.id, record)))
      lock = turn.catch(() => undefined)
      return turn
    },
    discardSubmission: async (id) => submissions.delete(id),
    setAssetReferenceSource: () => undefined,
    abortAssetWrites: () => undefined,
    reclaimAssets: (paths) => reclaimed.push(...paths),
    retainAsset: () => () => undefined,
    stageAsset: () => ({ path: '', saved: Promise.resolve() }),
    savingAsset: () => undefined,
    readAsset: () => Promise.reject(new Error('missing')),
  }
  const store = new ComposerDraftStore({
    storage: createTestWebStorage(texts),
    newId: () => `id${++lastId}`,
    onSaveFailure: () => undefined,
    ...overrides,
    database: () => (overrides.database === null ? null : database),
  })
  return { store, composer: store.load('thread') }
}
let lock: Promise<unknown> = Promise.resolve()
const reclaimed: string[] = []

it('increases the revision of a draft only when its content changes', async () => {
  const { store } = openWindow()
  store.save('thread', 't', text('a'))
  await store.flushRequired()
  const first = store.currentIdentity('thread', 't')
  store.save('thread', 't', text('a'))
  expect(store.currentIdentity('thread', 't')).toEqual(first)
  store.save('thread', 't', text('b'))
  expect(store.currentIdentity('thread', 't')).toEqual({ draftId: first?.draftId, revision: 2 })
  expect(() =>
    store.save('thread', 't', { segments: [{ kind: 'file' } as never], attachments: [] }),
  ).toThrow()
  expect(store.currentDraft('thread', 't')).toEqual(text('b'))
})

it('migrates a draft from the old format only once, even if two windows are open', async () => {
  texts.set('quorvane-composer-draft-v1:["thread","t"]', JSON.stringify(text('old')))
  const [a, b] = [openWindow(), openWindow()]
  expect(a.composer).toEqual({ t: text('old') })
  await a.store.flushRequired()
  const sent = await a.store.checkpoint('thread', 't', text('old'))
  expect(await a.store.acknowledge(sent)).toBe(true)
  await b.store.flushRequired()
  expect(stored()).toBeNull()
  expect(openWindow().composer).toEqual({})
})

it('keeps the selected model of a cleared draft unless the draft is discarded', async () => {
  const { store } = openWindow()
  store.save('project', 'p', text('a'))
  store.saveSelection('project', 'p', model('m'))
  store.remove('project', 'p')
  await store.flushRequired()
  expect(store.selection('project', 'p')).toEqual(model('m'))
  expect(store.currentDraft('project', 'p')).toEqual(text())
  store.remove('project', 'p', true)
  await store.flushRequired()
  expect([...texts.keys()]).toEqual([])
})

it('returns the last selected model, even if it was selected in another window', async () => {
  const [a, b] = [openWindow(), openWindow()]
  for (const name of ['m', 'n']) {
    a.store.saveSelection('project', 'p', model(name))
    await a.store.flushRequired()
    expect(b.store.selection('project', 'p')).toEqual(model(name))
    b.store.refresh('project', 'p')
  }
})

it('removes the draft of a deleted thread, even if another window created it', async () => {
  const [a, b] = [openWindow(), openWindow()]
  a.store.save('thread', 't', text('a'))
  await a.store.flushRequired()
  b.store.remove('thread', 't')
  await b.store.flushRequired()
  expect(storedWords()).toEqual(['a'])
  b.store.remove('thread', 't', true)
  await b.store.flushRequired()
  expect(stored()).toBeNull()
})

it('removes a sent draft, but not what the user has typed since then', async () => {
  const { store } = openWindow()
  const sent = await store.checkpoint('thread', 't', text('a'))
  store.save('thread', 't', text('a', 'b'))
  expect(await store.acknowledge(sent)).toBe(false)
  expect(storedWords()).toEqual(['a', 'b'])
  const again = await store.checkpoint('thread', 't', text('a', 'b'))
  store.saveSelection('thread', 't', model('m'))
  expect(await store.acknowledge(again)).toBe(true)
  expect(stored()).toMatchObject({ content: text(), selection: model('m') })
})

it('lets the user merge the different texts of two windows', async () => {
  texts.set('unrelated', 'x')
  const [a, b] = [openWindow(), openWindow()]
  b.store.save('thread', 't', text('b'))
  await b.store.flushRequired()
  a.store.save('thread', 't', text('a'))
  a.store.save('thread', 'other', text('c'))
  await expect(a.store.flushRequired()).rejects.toThrow('Composer draft changed in another window.')
  expect(stored('other').content).toEqual(text('c'))
  expect([...submissions.values()]).toMatchObject([
    { state: 'failed', content: { recoveryContent: text('a') } },
  ])
  const onMerged = vi.fn()
  await a.store.recover('thread', 't', onMerged)
  expect(wordsOf(onMerged.mock.lastCall?.[0])).toEqual(expect.arrayContaining(['a', 'b']))
  expect(stored()).toMatchObject({ revision: 2, content: onMerged.mock.lastCall?.[0] })
  await a.store.flushRequired()
})

it('recovers a draft from the journal of a window that crashed', async () => {
  const crashed = openWindow()
  crashed.store.save('thread', 't', text('a'))
  lock = new Promise(() => undefined) // Never released, so nothing is written.
  crashed.store.flush()
  lock = Promise.resolve()
  expect(stored()).toBeNull()

  const reader = openWindow()
  expect(reader.composer).toEqual({ t: text('a') })
  const replaying = openWindow()
  await replaying.store.recoverJournals()
  await reader.store.flushRequired()
  expect(storedWords()).toEqual(['a'])
  expect([...texts.keys()]).toEqual([draftRecordName('thread', 't')])
})

it('keeps the text of a crashed window separately if the draft has changed since then', async () => {
  const crashed = openWindow()
  crashed.store.save('thread', 't', text('a'))
  lock = new Promise(() => undefined)
  crashed.store.flush()
  lock = Promise.resolve()
  texts.set(
    draftRecordName('thread', 't'),
    JSON.stringify({ formatVersion: 2, draftId: 'x', revision: 1, content: text('b') }),
  )
  await openWindow().store.recoverJournals()
  expect(storedWords()).toEqual(['b'])
  expect([...submissions.values()].map(({ content }) => content.recoveryContent)).toEqual([text('a')])
})

it('keeps a draft with an unknown format version, and all attached files', async () => {
  const name = draftRecordName('thread', 't')
  texts.set(name, '{"formatVersion":3}')
  const { store } = openWindow()
  expect(store.canReclaimAssets()).toBe(false)
  store.remove('thread', 't')
  await store.flushRequired()
  store.save('thread', 't', text('a'))
  await expect(store.flushRequired()).rejects.toThrow('Unsupported composer draft version.')
  expect(texts.get(name)).toBe('{"formatVersion":3}')
})

it('releases attached files that a draft no longer needs', async () => {
  const path = 'quorvane-draft-asset:1/a.png'
  const { store } = openWindow()
  const attachment = { id: '1', path, name: 'a.png', isImage: true, previewUrl: 'blob:x' }
  store.save('thread', 't', { segments: [], attachments: [attachment] })
  await store.flushRequired()
  expect(store.referencedAssets()).toEqual(new Set([path]))
  expect(stored().content.attachments[0]).not.toHaveProperty('previewUrl')
  store.remove('thread', 't')
  await store.flushRequired()
  expect(reclaimed).toEqual([path])
})

it("reports only once that drafts can't be saved, and saves them when there is space again", () => {
  let isFull = true
  const storage = createTestWebStorage(texts, () => {
    if (isFull) throw new DOMException('Full', 'QuotaExceededError')
  })
  const onSaveFailure = vi.fn()
  const { store } = openWindow({ storage, database: null, onSaveFailure })
  store.save('thread', 't', text('a'))
  store.flush()
  store.flush()
  expect(onSaveFailure).toHaveBeenCalledTimes(1)
  isFull = false
  store.flush()
  expect(storedWords()).toEqual(['a'])
})

/*
 * Two windows with the same draft. Each user's actions are a list of steps, and every way to interleave two
 * lists is tested.
 */

type Step = 'type' | 'save' | 'send' | 'model' | 'clear' | 'crash'

class User {
  window = openWindow()
  words = wordsOf(this.window.composer.t)
  readonly typed: string[] = []
  readonly sent: string[] = []
  readonly cleared: string[] = []
  readonly name: string

  constructor(name: string) {
    this.name = name
  }

  async do(step: Step): Promise<void> {
    const { store } = this.window
    if (step === 'type') {
      const word = `${this.name}${this.typed.length}`
      this.typed.push(word)
      this.words = [...this.words, word]
      store.save('thread', 't', text(...this.words))
    } else if (step === 'save') {
      await store.flushRequired().catch(() => undefined)
    } else if (step === 'model') {
      store.saveSelection('thread', 't', model(this.name))
    } else if (step === 'clear') {
      this.cleared.push(...this.words)
      this.words = []
      store.remove('thread', 't')
    } else if (step === 'send' && this.words.length > 0) {
      const checkpoint = await store.checkpoint('thread', 't', text(...this.words))
      this.sent.push(...this.words)
      this.words = []
      await store.acknowledge(checkpoint)
      store.remove('thread', 't')
    } else if (step === 'crash') {
      const free = lock
      lock = new Promise(() => undefined)
      store.flush()
      lock = free
      this.window = openWindow()
      await this.window.store.flushRequired().catch(() => undefined)
      await this.window.store.recoverJournals()
      this.words = wordsOf(this.window.store.load('thread').t)
    }
  }
}

it.each<[Step[], Step[]]>([
  [
    ['type', 'save', 'type', 'send'],
    ['type', 'save', 'type', 'send'],
  ],
  [
    ['type', 'send', 'type', 'save'],
    ['type', 'save', 'model', 'save'],
  ],
  [
    ['type', 'send', 'type', 'send'],
    ['model', 'save', 'type', 'clear'],
  ],
  [
    ['type', 'save', 'clear', 'type'],
    ['type', 'save', 'type', 'send'],
  ],
  [
    ['type', 'crash', 'type', 'send'],
    ['type', 'save', 'model', 'save'],
  ],
])('loses no text and sends none twice when two windows edit a draft: %j and %j', async (stepsA, stepsB) => {
  for (const order of interleavings(stepsA.length, stepsB.length)) {
    texts.clear()
    submissions.clear()
    lock = Promise.resolve()
    const users = [new User('a'), new User('b')] as const
    const left: [Step[], Step[]] = [[...stepsA], [...stepsB]]
    for (const turn of order) await users[turn].do(left[turn].shift()!)
    for (const user of users) await user.do('save')

    const sent = users.flatMap((user) => user.sent)
    const kept = [
      ...storedWords(),
      ...[...submissions.values()].flatMap(({ content }) => wordsOf(content.recoveryContent)),
    ]
    const gone = users.flatMap((user) => user.cleared)
    const typed = users.flatMap((user) => user.typed)
    const context = `${order.join('')}: sent ${sent}; kept ${kept}`
    expect(new Set(sent).size, `${context} (twice)`).toBe(sent.length)
    expect(
      typed.filter((word) => ![...sent, ...kept, ...gone].includes(word)),
      `${context} (lost)`,
    ).toEqual([])
    expect(
      sent.filter((word) => kept.includes(word)),
      `${context} (comes back)`,
    ).toEqual([])
  }
})

it('never restores a sent text that another window still shows', async () => {
  for (const order of interleavings(2, 4)) {
    texts.clear()
    const first = openWindow()
    first.store.save('thread', 't', text('old'))
    await first.store.flushRequired()
    const users = [new User('a'), new User('b')] as const
    const left: [Step[], Step[]] = [
      ['save', 'send'],
      ['model', 'save', 'model', 'save'],
    ]
    for (const turn of order) await users[turn].do(left[turn].shift()!)
    for (const user of users) await user.do('save')
    expect([order.join(''), storedWords()]).toEqual([order.join(''), []])
  }
})

function interleavings(a: number, b: number): (0 | 1)[][] {
  if (a === 0 && b === 0) return [[]]
  return [
    ...(a > 0 ? interleavings(a - 1, b).map((rest): (0 | 1)[] => [0, ...rest]) : []),
    ...(b > 0 ? interleavings(a, b - 1).map((rest): (0 | 1)[] => [1, ...rest]) : []),
  ]
}
