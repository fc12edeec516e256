import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { NotesWriter, ProjectNotes, ProjectTodo } from '../../contracts/records/projects/projectNotes.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isHostConnectionError, isTransientHostError } from '../../runtime/client/errors.ts'
import { mergeNotes } from './mergeNotes.ts'
import { baseOfUnsaved, forgetUnsavedNotes, keepUnsavedNotes, readUnsavedNotes } from './unsavedNotes.ts'

const SAVE_DELAY_MS = 600
const RETRY_DELAY_MS = 500
/** While the host is away. */
const LATER_TRY_MS = 10_000

export type ProjectNotesEntry = Pick<ProjectNotes, 'doc' | 'todos'> & {
  status: 'loading' | 'ready'
  /** Somebody else saved a text that can't be joined with this one. Nothing is saved until the user reloads. */
  conflict?: boolean
}

type NotesState = {
  byProject: Record<string, ProjectNotesEntry>
  /** Only with `force` does it drop unsaved edits. */
  refresh: (projectId: string, force?: boolean) => void
  /** Takes over what another client has saved, so that the next edit here isn't refused. */
  catchUp: (projectId: string) => void
  setDoc: (projectId: string, doc: ProjectNotes['doc']) => void
  addTodo: (projectId: string, text: string) => void
  toggleTodo: (projectId: string, todoId: string) => void
  updateTodoText: (projectId: string, todoId: string, text: string) => void
  removeTodo: (projectId: string, todoId: string) => void
  /** Puts a removed one back in its place. */
  restoreTodo: (projectId: string, todo: ProjectTodo, index: number) => void
  moveTodo: (projectId: string, from: number, to: number) => void
  flush: (projectId: string) => void
  flushAll: () => void
}

const NO_NOTES: ProjectNotesEntry = { status: 'ready', doc: null, todos: [] }

/** Edits show at once, and go to the project's host after a pause, over the revision that this window last saw. */
export const useProjectNotesStore = create<NotesState>()((_set, get) => ({
  byProject: {},
  refresh: (projectId, force = false) => void loadProjectNotes(projectId, force),
  catchUp: (projectId) => ignoreFailure(catchUpWithHost(projectId)),
  setDoc: (projectId, doc) => edit(projectId, { doc }),
  addTodo(projectId, typed) {
    const todo = {
      id: crypto.randomUUID(),
      text: typed.trim(),
      done: false,
      createdAt: new Date().toISOString(),
    }
    if (todo.text) editTodos(projectId, (todos) => [...todos, todo])
  },
  toggleTodo: (projectId, todoId) => editTodo(projectId, todoId, ({ done }) => ({ done: !done })),
  updateTodoText: (projectId, todoId, text) => editTodo(projectId, todoId, () => ({ text })),
  removeTodo: (projectId, todoId) => editTodos(projectId, (todos) => todos.filter(({ id }) => id !== todoId)),
  restoreTodo: (projectId, todo, index) =>
    editTodos(projectId, (todos) =>
      todos.some(({ id }) => id === todo.id) ? todos : todos.toSpliced(index, 0, todo),
    ),
  moveTodo: (projectId, from, to) =>
    editTodos(projectId, (todos) =>
      todos[from] && todos[to] ? todos.toSpliced(from, 1).toSpliced(to, 0, todos[from]) : todos,
    ),
  flush: (projectId) => void saveProjectNotes(projectId),
  flushAll: () => Object.keys(get().byProject).forEach(get().flush),
}))

// A closing page sends hardly anything, but it is hidden first.
globalThis.document?.addEventListener(
  'visibilitychange',
  () => document.hidden && useProjectNotesStore.getState().flushAll(),
)
globalThis.addEventListener?.('beforeunload', () => useProjectNotesStore.getState().flushAll())

/** What screens don't see. An entry has unsaved edits unless it is the very object that the host confirmed. */
type Books = {
  confirmed?: ProjectNotesEntry
  revision: string | null
  timer?: ReturnType<typeof setTimeout>
  isSaving: boolean
  savesAgain: boolean
  /** Not answered yet. */
  sent?: { writer: NotesWriter; notes: ProjectNotesEntry } | undefined
  /** The host doesn't take it, and the user knows. */
  refused?: ProjectNotesEntry
  /** The user knows of it. */
  isHostAway?: boolean
}
/** This window, for the host's records of who saved what. */
const WRITER_ID = crypto.randomUUID()
let saves = 0

const booksByProject = new Map<string, Books>()

function booksOf(projectId: string): Books {
  const books = booksByProject.get(projectId) ?? { revision: null, isSaving: false, savesAgain: false }
  booksByProject.set(projectId, books)
  return books
}

const entryOf = (projectId: string) => useProjectNotesStore.getState().byProject[projectId]

function put(projectId: string, entry: ProjectNotesEntry): void {
  useProjectNotesStore.setState(({ byProject }) => ({ byProject: { ...byProject, [projectId]: entry } }))
}

function edit(projectId: string, change: Partial<ProjectNotesEntry>): void {
  const books = booksOf(projectId)
  put(projectId, { ...(entryOf(projectId) ?? NO_NOTES), ...change })
  clearTimeout(books.timer)
  books.timer = setTimeout(() => void saveProjectNotes(projectId), SAVE_DELAY_MS)
}

function editTodos(projectId: string, change: (todos: ProjectTodo[]) => ProjectTodo[]): void {
  edit(projectId, { todos: change(entryOf(projectId)?.todos ?? []) })
}

function editTodo(
  projectId: string,
  todoId: string,
  change: (todo: ProjectTodo) => Partial<ProjectTodo>,
): void {
  editTodos(projectId, (todos) =>
    todos.map((todo) => (todo.id === todoId ? { ...todo, ...change(todo) } : todo)),
  )
}

async function saveProjectNotes(projectId: string): Promise<void> {
  const books = booksOf(projectId)
  const entry = entryOf(projectId)
  clearTimeout(books.timer)
  if (entry?.status !== 'ready' || entry === books.confirmed) return
  // One without an answer goes again as it was: the host tells by its number whether it had arrived.
  if (!books.isSaving && !entry.conflict)
    books.sent ??= { writer: { id: WRITER_ID, save: ++saves }, notes: entry }
  keepUnsavedNotes(projectId, books.confirmed ?? NO_NOTES, entry, books.sent)
  if (entry.conflict) return
  books.savesAgain = books.isSaving
  if (books.isSaving || !books.sent) return

  books.isSaving = true
  const { writer, notes: sent } = books.sent
  const replacement = { doc: sent.doc, todos: sent.todos }
  const save = { projectId, baseRevision: books.revision, replacement, writer }
  try {
    const { status, notes } = await withOneRetry(() => callHost('dbSetProjectNotes', save))
    // The first try may have arrived, and only its answer was lost.
    const isOurs = notes && isSameData({ doc: notes.doc, todos: notes.todos }, save.replacement)
    if (status === 'conflict' && !isOurs) takeOver(projectId, notes)
    else if (notes?.projectId === projectId)
      Object.assign(books, { confirmed: sent, revision: notes.revision ?? null, sent: undefined })
    else throw new Error(t('The host did not confirm the guarded Notes save.'))
    books.isHostAway = false
  } catch (error) {
    const isHostAway = isTransientHostError(error)
    if (!isHostAway || !books.isHostAway) showFailure(error)
    books.isHostAway = isHostAway
    if (!isHostAway) Object.assign(books, { refused: sent, sent: undefined })
    else if (!books.savesAgain) books.timer = setTimeout(() => void saveProjectNotes(projectId), LATER_TRY_MS)
  }
  books.isSaving = false
  if (entryOf(projectId) === books.confirmed) forgetUnsavedNotes(projectId)
  const hasNewer = sent !== entry && !books.isHostAway
  if (books.savesAgain || hasNewer) await saveProjectNotes(projectId)
}

/** Joins what was written here with what another window has saved. What was written here is saved with it. */
function takeOver(projectId: string, notes: ProjectNotes | null): void {
  const books = booksOf(projectId)
  const mine = entryOf(projectId)!
  const theirs = entryFrom(notes)
  const base = books.confirmed && baseOfUnsaved({ base: books.confirmed, sent: books.sent }, notes)
  books.sent = undefined
  const merged = base && mergeNotes(base, mine, theirs)
  if (!merged) return put(projectId, { ...mine, conflict: true })
  Object.assign(books, { confirmed: theirs, revision: notes?.revision ?? null, savesAgain: true })
  put(
    projectId,
    isSameData(merged, { doc: theirs.doc, todos: theirs.todos }) ? theirs : { status: 'ready', ...merged },
  )
}

const entryFrom = (notes: ProjectNotes | null): ProjectNotesEntry => ({
  status: 'ready',
  doc: notes?.doc ?? null,
  todos: notes?.todos ?? [],
})

async function loadProjectNotes(projectId: string, force: boolean): Promise<void> {
  const books = booksOf(projectId)
  const before = entryOf(projectId)
  if (books.isSaving || before?.status === 'loading' || (!force && before && before !== books.confirmed))
    return
  clearTimeout(books.timer)
  if (force) {
    forgetUnsavedNotes(projectId)
    books.sent = undefined
  }
  // Of a window that closed before the host had them.
  const unsaved = before ? undefined : readUnsavedNotes(projectId)
  put(projectId, { status: 'loading', doc: before?.doc ?? null, todos: before?.todos ?? [] })
  try {
    const notes = await withOneRetry(() => callHost('dbGetProjectNotes', projectId))
    books.confirmed = entryFrom(notes)
    books.revision = notes?.revision ?? null
    put(projectId, books.confirmed)
    if (!unsaved) return
    books.confirmed = { status: 'ready', ...baseOfUnsaved(unsaved, notes) }
    put(projectId, { status: 'ready', ...unsaved.mine })
    takeOver(projectId, notes)
    if (entryOf(projectId) === books.confirmed) forgetUnsavedNotes(projectId)
    else await saveProjectNotes(projectId)
  } catch (error) {
    showFailure(error)
    // Without a revision, a save over notes that could not be read is refused.
    books.confirmed ??= unsaved ? { status: 'ready', ...unsaved.base } : NO_NOTES
    put(projectId, before ?? (unsaved ? { status: 'ready', ...unsaved.mine } : NO_NOTES))
  }
}

/** Not by loading, which mounts the panel anew and with it drops what is being typed. */
async function catchUpWithHost(projectId: string): Promise<void> {
  const books = booksOf(projectId)
  const { revision } = books
  const notes = await callHost('dbGetProjectNotes', projectId)
  const entry = entryOf(projectId)
  if (entry?.status !== 'ready' || entry.conflict) return
  if ((notes?.revision ?? null) === revision)
    return entry === books.refused ? undefined : saveProjectNotes(projectId)
  // A save since then has its own answer, and may have overtaken this one.
  if (books.isSaving || books.revision !== revision) return
  takeOver(projectId, notes)
  if (entryOf(projectId) !== books.confirmed) await saveProjectNotes(projectId)
}

async function withOneRetry<Result>(call: () => Promise<Result>): Promise<Result> {
  try {
    return await call()
  } catch (error) {
    if (!isHostConnectionError(error)) throw error
    await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS))
    return call()
  }
}
