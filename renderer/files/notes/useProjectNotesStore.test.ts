import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ProjectTodo } from '../../contracts/records/projects/projectNotes.ts'
import { useProjectNotesStore } from './useProjectNotesStore.ts'

const HOST_MS = 1000
const host = vi.hoisted(() => ({ revision: 1, todos: [] as ProjectTodo[], saves: 0, isReadable: true }))
vi.mock('../../runtime/bridge.ts', () => ({
  async callHost(
    name: string,
    save: { projectId: string; baseRevision: string; replacement: { todos: ProjectTodo[] } },
  ) {
    await new Promise((resolve) => setTimeout(resolve, HOST_MS))
    if (name === 'dbGetProjectNotes') {
      if (!host.isReadable) throw new Error('refused')
      return { doc: null, todos: host.todos, revision: String(host.revision) }
    }
    if (save.baseRevision !== String(host.revision))
      return {
        status: 'conflict',
        notes: { projectId: save.projectId, doc: null, todos: host.todos, revision: String(host.revision) },
      }
    Object.assign(host, { revision: host.revision + 1, todos: save.replacement.todos, saves: host.saves + 1 })
    return { status: 'saved', notes: { projectId: save.projectId, revision: String(host.revision) } }
  },
}))

const notes = useProjectNotesStore.getState
const texts = (todos: ProjectTodo[] = []) => todos.map(({ text }) => text).join(' ')
let id: string

async function open(isReadable = true) {
  Object.assign(host, { todos: [{ id: 't', text: 'theirs' }], saves: 0, isReadable })
  notes().refresh((id = crypto.randomUUID()))
  await vi.advanceTimersByTimeAsync(HOST_MS)
}
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('saves a burst once, and what is edited during that save once more', async () => {
  await open()
  notes().addTodo(id, 'a')
  notes().addTodo(id, ' b ')
  await vi.advanceTimersByTimeAsync(700)
  notes().addTodo(id, 'c')
  notes().moveTodo(id, 0, 3)
  notes().refresh(id)
  await vi.runAllTimersAsync()
  expect([host.saves, texts(host.todos)]).toEqual([2, 'a b c theirs'])
})

it('keeps both sides of a conflict until the user reloads', async () => {
  await open()
  host.revision += 1
  notes().addTodo(id, 'mine')
  await vi.runAllTimersAsync()
  notes().addTodo(id, 'more')
  notes().refresh(id)
  await vi.runAllTimersAsync()
  expect([notes().byProject[id]?.conflict, texts(notes().byProject[id]?.todos), host.saves]).toEqual([
    true,
    'theirs mine more',
    0,
  ])

  notes().refresh(id, true)
  await vi.runAllTimersAsync()
  expect(notes().byProject[id]).toEqual({ status: 'ready', doc: null, todos: host.todos })
})

it('takes no offence at its own save, whose answer was lost', async () => {
  await open()
  notes().addTodo(id, 'mine')
  Object.assign(host, { revision: host.revision + 1, todos: notes().byProject[id]?.todos })
  await vi.runAllTimersAsync()
  notes().addTodo(id, 'more')
  await vi.runAllTimersAsync()
  expect(texts(host.todos)).toBe('theirs mine more')
})

it('never saves over notes that it could not read', async () => {
  await open(false)
  notes().addTodo(id, 'mine')
  await vi.runAllTimersAsync()
  expect(texts(host.todos)).toBe('theirs')
})
