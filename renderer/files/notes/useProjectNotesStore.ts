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
/** The delay between attempts while the host is offline. */
const LATER_TRY_MS = 10_000

export type ProjectNotesEntry = Pick<ProjectNotes, 'doc' | 'todos'> & {
  status: 'loading' | 'ready'
  /**
   * Another client has saved a text that can't be merged with this one. Nothing is saved until the user
   * reloads.
   */
  conflict?: boolean
}

type NotesState = {
  byProject: Record<string, ProjectNotesEntry>
  /** Reloads the notes. Unsaved edits are dropped only with `force`. */
  refresh: (projectId: string, force?: boolean) => void
  /** Merges changes that another client has saved, so that the host accepts the next edit. */
  catchUp: (projectId: string) => void
  setDoc: (projectId: string, doc: ProjectNotes['doc']) => void
  addTodo: (projectId: string, text: string) => void
  toggleTodo: (projectId: string, todoId: string) => void
  updateTodoText: (projectId: string, todoId: string, text: string) => void
  removeTodo: (projectId: string, todoId: string) => void
  /** Restores a removed todo at its former position. */
  restoreTodo: (projectId: string, todo: ProjectTodo, index: number) => void
  moveTodo: (projectId: string, from: number, to: number) => void
  flush: (projectId: string) => void
  flushAll: () => void
}

const NO_NOTES: ProjectNotesEntry = { status: 'ready', doc: null, todos: [] }

/**
 * Edits show immediately. After a pause, they are sent to the project's host, together with the revision on
 * which they are based.
 */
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

// Save when the page is hidden, because a closing page can hardly send anything.
globalThis.document?.addEventListener(
  'visibilitychange',
  () => document.hidden && useProjectNotesStore.getState().flushAll(),
)
globalThis.addEventListener?.('beforeunload', () => useProjectNotesStore.getState().flushAll())

/**
 * The internal state of a project's notes. An entry has unsaved edits unless it is the same object as
 * `confirmed`.
 */
type Books = {
  confirmed?: ProjectNotesEntry
  revision: string | null
  timer?: ReturnType<typeof setTimeout>
  isSaving: boolean
  savesAgain: boolean
  /** The save that the host hasn't answered. */
  sent?: { writer: NotesWriter; notes: ProjectNotesEntry } | undefined
  /** The entry that the host refused, after the user has seen the error. */
  refused?: ProjectNotesEntry
  /** Whether the user has been told that the host is offline. */
  isHostAway?: boolean
}
/** Identifies this window in the host's record of saves. */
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
  // Send an unanswered save again without changes. The host recognizes its number if it has already arrived.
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
    // The first attempt may have succeeded although its answer was lost.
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

/** Merges the local edits with those that another window has saved, and saves the result. */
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
  // Edits from a window that closed before the host had saved them.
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
    // If the notes couldn't be read, there is no revision, so the host refuses to overwrite them.
    books.confirmed ??= unsaved ? { status: 'ready', ...unsaved.base } : NO_NOTES
    put(projectId, before ?? (unsaved ? { status: 'ready', ...unsaved.mine } : NO_NOTES))
  }
}

/** Doesn't use the status "loading", which would remount the panel and drop what the user is typing. */
async function catchUpWithHost(projectId: string): Promise<void> {
  const books = booksOf(projectId)
  const { revision } = books
  const notes = await callHost('dbGetProjectNotes', projectId)
  const entry = entryOf(projectId)
  if (entry?.status !== 'ready' || entry.conflict) return
  if ((notes?.revision ?? null) === revision)
    return entry === books.refused ? undefined : saveProjectNotes(projectId)
  // A save has started or finished since. Its own answer may be newer than this one.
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
