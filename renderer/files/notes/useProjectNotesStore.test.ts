/*
 * Runs the notes store against an in-memory host, with fake timers driving the store's pauses and
 * the host's delay. `open` loads a fresh project; a test then edits through the store, often
 * changes `host` directly to play another client, and runs the timers before comparing the
 * results. `open` leaves `revision`, `writers` and `tries` as they were, so tests raise the
 * revision relative to its current value and reset `tries` before counting.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ProjectTodo } from '../../contracts/records/projects/projectNotes.ts'
import { hostUnreachableError } from '../../runtime/client/errors.ts'
import { useProjectNotesStore } from './useProjectNotesStore.ts'

/**
 * Longer than the store's pause of 600 ms, so a later edit can fall due while a save is still
 * running.
 */
const HOST_MS = 1000
/**
 * The tests and the mocked bridge share this one object. It outlives `vi.resetModules`, so a store
 * that is imported again meets the same host.
 */
const host = vi.hoisted(() => ({
  revision: 1,
  doc: null as string | null,
  todos: [] as ProjectTodo[],
  saves: 0,
  isReadable: true,
  writers: {} as Record<string, number>,
  tries: 0,
  /** How a save fails. Undefined if it succeeds. */
  fault: undefined as 'refused' | 'away' | 'answer lost' | undefined,
}))
vi.mock('../../runtime/bridge.ts', () => ({
  async callHost(
    name: string,
    save: {
      projectId: string
      baseRevision: string
      replacement: { doc: string | null; todos: ProjectTodo[] }
      writer: { id: string; save: number }
    },
  ) {
    // The wait comes before any check, so a call sees the host as it is when the delay ends,
    // including changes made meanwhile.
    await new Promise((resolve) => setTimeout(resolve, HOST_MS))
    if (name === 'dbGetProjectNotes') {
      if (!host.isReadable) throw new Error('refused')
      return { ...host, revision: String(host.revision) }
    }
    // Counts failed attempts too, while `saves` rises only when a save is accepted.
    host.tries++
    if (host.fault === 'refused') throw new Error('refused')
    if (host.fault === 'away') throw hostUnreachableError()
    if (save.baseRevision !== String(host.revision))
      return {
        status: 'conflict',
        notes: { ...host, projectId: save.projectId, revision: String(host.revision) },
      }
    host.writers[save.writer.id] = save.writer.save
    Object.assign(host, { ...save.replacement, revision: host.revision + 1, saves: host.saves + 1 })
    // The save has been stored by now, and only its answer fails. Changing the fault to `away`
    // makes further attempts fail before they reach the revision check.
    if (host.fault === 'answer lost') {
      host.fault = 'away'
      throw hostUnreachableError()
    }
    return { status: 'saved', notes: { projectId: save.projectId, revision: String(host.revision) } }
  },
}))

const notes = useProjectNotesStore.getState
const texts = (todos: ProjectTodo[] = []) => todos.map(({ text }) => text).join(' ')
let id: string

/**
 * The store keeps its state between tests, so a new id is needed for a project with no earlier
 * edits or revision. The wait is just long enough for the load to be answered.
 */
async function open(isReadable = true) {
  Object.assign(host, {
    doc: null,
    todos: [{ id: 't', text: 'theirs', done: false, createdAt: '2026-01-05' }],
    saves: 0,
    isReadable,
    fault: undefined,
  })
  notes().refresh((id = crypto.randomUUID()))
  await vi.advanceTimersByTimeAsync(HOST_MS)
}
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('combines quick edits of notes into one save', async () => {
  await open()
  notes().addTodo(id, 'a')
  notes().addTodo(id, ' b ')
  // The first save runs from 600 to 1600 ms. The edits below restart the timer, which fires at
  // 1300 ms, so they wait for that save and go out together as the second one.
  await vi.advanceTimersByTimeAsync(700)
  notes().addTodo(id, 'c')
  notes().moveTodo(id, 0, 3)
  notes().refresh(id)
  await vi.runAllTimersAsync()
  expect([host.saves, texts(host.todos)]).toEqual([2, 'a b c theirs'])
})

it('merges the notes that two devices have changed', async () => {
  await open()
  Object.assign(host, {
    revision: host.revision + 1,
    doc: 'Theirs',
    todos: [...host.todos, { id: 'n', text: 'new' }],
  })
  // This save is based on the old revision and gets a conflict. Only the merged version is
  // accepted, so `saves` is 1 before `more` is added.
  notes().addTodo(id, 'mine')
  await vi.runAllTimersAsync()
  notes().addTodo(id, 'more')
  await vi.runAllTimersAsync()
  expect([host.doc, texts(host.todos), host.saves]).toEqual(['Theirs', 'theirs mine new more', 2])
  expect(notes().byProject[id]).toMatchObject({ doc: 'Theirs', todos: host.todos })
})

it('restores a removed todo in its place, even after the host has saved the removal', async () => {
  await open()
  notes().addTodo(id, 'last')
  const [first] = notes().byProject[id]!.todos
  notes().removeTodo(id, first!.id)
  await vi.runAllTimersAsync()
  expect(texts(host.todos)).toBe('last')
  notes().restoreTodo(id, first!, 0)
  await vi.runAllTimersAsync()
  expect(texts(host.todos)).toBe('theirs last')
})

it('merges an unsaved edit with the notes that another window has saved', async () => {
  await open()
  Object.assign(host, { revision: host.revision + 1, todos: [...host.todos, { id: 'n', text: 'new' }] })
  notes().addTodo(id, 'mine')
  notes().catchUp(id)
  // Another status would remount the panel, and the user would lose what they are typing.
  expect(notes().byProject[id]?.status).toBe('ready')
  await vi.runAllTimersAsync()
  expect([texts(notes().byProject[id]?.todos), texts(host.todos)]).toEqual([
    'theirs mine new',
    'theirs mine new',
  ])
})

it('keeps both versions of conflicting notes until the user reloads', async () => {
  await open()
  Object.assign(host, { revision: host.revision + 1, doc: 'Theirs' })
  notes().setDoc(id, 'Mine')
  await vi.runAllTimersAsync()
  // Neither call reaches the host: saving stops at the conflict flag, and a refresh without force
  // stops because the shown notes have unsaved edits.
  notes().addTodo(id, 'more')
  notes().refresh(id)
  await vi.runAllTimersAsync()
  expect([notes().byProject[id]?.conflict, notes().byProject[id]?.doc, host.saves]).toEqual([true, 'Mine', 0])

  notes().refresh(id, true)
  await vi.runAllTimersAsync()
  expect(notes().byProject[id]).toEqual({ status: 'ready', doc: 'Theirs', todos: host.todos })
})

it("doesn't mistake its own save for a conflict if the response was lost", async () => {
  await open()
  notes().addTodo(id, 'mine')
  // Imitates a save that arrived without an answer. The store's own attempt then gets a conflict,
  // and comparing the data shows that the host's notes are its own.
  Object.assign(host, { revision: host.revision + 1, todos: notes().byProject[id]?.todos })
  await vi.runAllTimersAsync()
  notes().addTodo(id, 'more')
  await vi.runAllTimersAsync()
  expect(texts(host.todos)).toBe('theirs mine more')
})

it("doesn't duplicate a paragraph when the connection is lost after a save", async () => {
  const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
  const doc = (...lines: string[]) => ({ type: 'doc', content: lines.map(paragraph) })
  await open()
  host.fault = 'answer lost'
  notes().setDoc(id, doc('Bread'))
  // Covers the lost answer at 1600 ms and the failed retry at 3100 ms, but not the next attempt 10
  // seconds later. The store still holds the unanswered save.
  await vi.advanceTimersByTimeAsync(5000)
  notes().setDoc(id, doc('Bread and butter'))
  host.fault = undefined
  notes().catchUp(id)
  await vi.runAllTimersAsync()
  expect(host.doc).toEqual(doc('Bread and butter'))
})

it("doesn't retry a save of notes on its own after the host has refused it", async () => {
  await open()
  Object.assign(host, { fault: 'refused', tries: 0 })
  notes().addTodo(id, 'mine')
  await vi.runAllTimersAsync()
  // The revision is unchanged and the shown entry is still the object that was refused, so this
  // doesn't send it again.
  notes().catchUp(id)
  await vi.runAllTimersAsync()
  expect(host.tries).toBe(1)
})

/**
 * Edits the notes in a window that closes before the save is answered. Then calls `meanwhile`, and opens the
 * notes again.
 */
async function editAndClose(text: string, meanwhile: (arrive: () => void) => void) {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  })
  await open()
  notes().updateTodoText(id, 't', text)
  notes().flush(id)
  const { writer, notes: saved } = JSON.parse([...stored.values()][0]!).sent
  // Drops the host's pending answer, so the first store never learns what became of its save.
  vi.clearAllTimers()
  meanwhile(() => Object.assign(host, saved, { writers: { [writer.id]: writer.save } }))
  host.revision++
  vi.resetModules()
  const later = await import('./useProjectNotesStore.ts')
  later.useProjectNotesStore.getState().refresh(id)
  await vi.runAllTimersAsync()
  expect(stored.size).toBe(0)
}

it('saves the edits of a closed window later without overwriting newer notes', async () => {
  await editAndClose('mine', () => Object.assign(host, { doc: 'Theirs' }))
  expect([host.doc, texts(host.todos)]).toEqual(['Theirs', 'mine'])
})

it("doesn't save a closed window's edits again if the host has already received them", async () => {
  await editAndClose('mine', (arrive) => {
    arrive()
    // The writer number shows that the save arrived, so `mine` becomes the base of the merge. The
    // closed window then has no change of its own, and the newer text stays.
    host.todos = host.todos.map((todo) => ({ ...todo, text: 'mine, made better' }))
  })
  expect(texts(host.todos)).toBe('mine, made better')
})

it("never overwrites notes that it couldn't read", async () => {
  await open(false)
  // The failed load left the revision null, which doesn't match the host's, so this save gets a
  // conflict instead of replacing `theirs`.
  notes().addTodo(id, 'mine')
  await vi.runAllTimersAsync()
  expect(texts(host.todos)).toMatch(/theirs/)
})
