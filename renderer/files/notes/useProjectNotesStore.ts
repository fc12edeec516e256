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
/** The delay between attempts to save while the host is offline. */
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
 * The internal state of a project's notes. If `confirmed` isn't the same object as the shown notes, they have
 * unsaved edits.
 */
type SyncState = {
  confirmed?: ProjectNotesEntry
  revision: string | null
  timer?: ReturnType<typeof setTimeout>
  isSaving: boolean
  savesAgain: boolean
  /** The save that the host hasn't answered. */
  sent?: { writer: NotesWriter; notes: ProjectNotesEntry } | undefined
  /**
   * The notes that the host refused to save. `catchUp` doesn't send them again until the user changes them.
   */
  refused?: ProjectNotesEntry
  /** Whether the user has been told that the host is offline. */
  isHostAway?: boolean
}
/**
 * Identifies this window when it saves notes. The host stores the id with the notes, so that a client can
 * tell whether a save has arrived.
 */
const WRITER_ID = crypto.randomUUID()
let saves = 0

const syncStates = new Map<string, SyncState>()

function syncStateOf(projectId: string): SyncState {
  const state = syncStates.get(projectId) ?? { revision: null, isSaving: false, savesAgain: false }
  syncStates.set(projectId, state)
  return state
}

const entryOf = (projectId: string) => useProjectNotesStore.getState().byProject[projectId]

function put(projectId: string, entry: ProjectNotesEntry): void {
  useProjectNotesStore.setState(({ byProject }) => ({ byProject: { ...byProject, [projectId]: entry } }))
}

function edit(projectId: string, change: Partial<ProjectNotesEntry>): void {
  const state = syncStateOf(projectId)
  put(projectId, { ...(entryOf(projectId) ?? NO_NOTES), ...change })
  clearTimeout(state.timer)
  state.timer = setTimeout(() => void saveProjectNotes(projectId), SAVE_DELAY_MS)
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
  const state = syncStateOf(projectId)
  const entry = entryOf(projectId)
  clearTimeout(state.timer)
  if (entry?.status !== 'ready' || entry === state.confirmed) return
  // If the host hasn't answered the last save, send the same save again instead of a new one. If it had
  // already arrived, the host's notes contain its number, so the edits aren't merged twice.
  if (!state.isSaving && !entry.conflict)
    state.sent ??= { writer: { id: WRITER_ID, save: ++saves }, notes: entry }
  keepUnsavedNotes(projectId, state.confirmed ?? NO_NOTES, entry, state.sent)
  if (entry.conflict) return
  state.savesAgain = state.isSaving
  if (state.isSaving || !state.sent) return

  state.isSaving = true
  const { writer, notes: sent } = state.sent
  const replacement = { doc: sent.doc, todos: sent.todos }
  const save = { projectId, baseRevision: state.revision, replacement, writer }
  try {
    const { status, notes } = await withOneRetry(() => callHost('dbSetProjectNotes', save))
    // The first attempt to save may have succeeded although its answer was lost. The host then has this
    // window's own notes.
    const isOurs = notes && isSameData({ doc: notes.doc, todos: notes.todos }, save.replacement)
    if (status === 'conflict' && !isOurs) takeOver(projectId, notes)
    else if (notes?.projectId === projectId)
      Object.assign(state, { confirmed: sent, revision: notes.revision ?? null, sent: undefined })
    else throw new Error(t('The host did not confirm the guarded Notes save.'))
    state.isHostAway = false
  } catch (error) {
    const isHostAway = isTransientHostError(error)
    if (!isHostAway || !state.isHostAway) showFailure(error)
    state.isHostAway = isHostAway
    if (!isHostAway) Object.assign(state, { refused: sent, sent: undefined })
    else if (!state.savesAgain) state.timer = setTimeout(() => void saveProjectNotes(projectId), LATER_TRY_MS)
  }
  state.isSaving = false
  if (entryOf(projectId) === state.confirmed) forgetUnsavedNotes(projectId)
  const hasNewer = sent !== entry && !state.isHostAway
  if (state.savesAgain || hasNewer) await saveProjectNotes(projectId)
}

/** Merges the local edits with those that another client has saved. The caller saves the result. */
function takeOver(projectId: string, notes: ProjectNotes | null): void {
  const state = syncStateOf(projectId)
  const mine = entryOf(projectId)!
  const theirs = entryFrom(notes)
  const base = state.confirmed && baseOfUnsaved({ base: state.confirmed, sent: state.sent }, notes)
  state.sent = undefined
  const merged = base && mergeNotes(base, mine, theirs)
  if (!merged) return put(projectId, { ...mine, conflict: true })
  Object.assign(state, { confirmed: theirs, revision: notes?.revision ?? null, savesAgain: true })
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
  const state = syncStateOf(projectId)
  const before = entryOf(projectId)
  if (state.isSaving || before?.status === 'loading' || (!force && before && before !== state.confirmed))
    return
  clearTimeout(state.timer)
  if (force) {
    forgetUnsavedNotes(projectId)
    state.sent = undefined
  }
  // Edits from a window that closed before the host had saved them.
  const unsaved = before ? undefined : readUnsavedNotes(projectId)
  put(projectId, { status: 'loading', doc: before?.doc ?? null, todos: before?.todos ?? [] })
  try {
    const notes = await withOneRetry(() => callHost('dbGetProjectNotes', projectId))
    state.confirmed = entryFrom(notes)
    state.revision = notes?.revision ?? null
    put(projectId, state.confirmed)
    if (!unsaved) return
    state.confirmed = { status: 'ready', ...baseOfUnsaved(unsaved, notes) }
    put(projectId, { status: 'ready', ...unsaved.mine })
    takeOver(projectId, notes)
    if (entryOf(projectId) === state.confirmed) forgetUnsavedNotes(projectId)
    else await saveProjectNotes(projectId)
  } catch (error) {
    showFailure(error)
    // The host's notes couldn't be loaded, so continue with the last known ones. The host compares revisions,
    // so it doesn't save them over newer notes.
    state.confirmed ??= unsaved ? { status: 'ready', ...unsaved.base } : NO_NOTES
    put(projectId, before ?? (unsaved ? { status: 'ready', ...unsaved.mine } : NO_NOTES))
  }
}

/**
 * Loads what another client has saved, and merges the user's edits into it. Doesn't use the status "loading",
 * which would remount the panel and drop what the user is typing.
 */
async function catchUpWithHost(projectId: string): Promise<void> {
  const state = syncStateOf(projectId)
  const { revision } = state
  const notes = await callHost('dbGetProjectNotes', projectId)
  const entry = entryOf(projectId)
  if (entry?.status !== 'ready' || entry.conflict) return
  if ((notes?.revision ?? null) === revision)
    return entry === state.refused ? undefined : saveProjectNotes(projectId)
  // Ignore these notes if a save is running, or has finished since they were requested, because its answer
  // may be newer.
  if (state.isSaving || state.revision !== revision) return
  takeOver(projectId, notes)
  if (entryOf(projectId) !== state.confirmed) await saveProjectNotes(projectId)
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
