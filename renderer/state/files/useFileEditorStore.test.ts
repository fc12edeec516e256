/*
 * Drives the real editor store against a fake host whose answers arrive only when a test sends
 * them. Calls to the host wait in one queue, so a test can edit, rename or save a file while a
 * read or write is pending, and can answer overlapping requests in the order it needs. Payloads
 * are checked in the queue, and results in the store's state. The store is shared by the tests, so
 * session and queue are reset before each one.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { callHost } from '../../runtime/bridge.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useGitStatusStore } from '../git/useGitStatusStore.ts'
import type { FilesRootContext } from './filesRoot.ts'
import { useFileEditorStore } from './useFileEditorStore.ts'

// Vitest moves this call above the imports, so the modules that the store loads also get the fake
// `callHost`.
vi.mock('../../runtime/bridge.ts', () => ({ callHost: vi.fn() }))

/**
 * A pending host call. `resolve` and `reject` settle the promise that the code under test is
 * waiting for.
 */
type Call = {
  name: string
  payload: Record<string, unknown>
  resolve: (answer?: unknown) => void
  reject: (error: Error) => void
}
/**
 * Unanswered calls, oldest first. `nextCall` removes a call from here, so an empty array means
 * that nothing more was sent.
 */
let calls: Call[]
const root: FilesRootContext = {
  projectId: 'p',
  projectName: 'P',
  projectLocation: { kind: 'posix', path: '/code' },
  rootLabel: 'P',
}
/**
 * Reads the state anew at each use, because an update replaces the state object and a kept one
 * would show old values.
 */
const editor = () => useFileEditorStore.getState()
const file = (path: string, content: string, modifiedAtMs = 1): ProjectFile => ({
  path,
  status: 'ready',
  modifiedAtMs,
  content,
})
/** Returns the oldest call to the host that the test hasn't answered yet. */
const nextCall = () => calls.shift()!
/**
 * Waits for a timer, which runs after the promise callbacks that are already due. Steps that
 * follow an answer have then run, even if the test holds no promise for them.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

/**
 * Leaves an unedited file in the editor with modification time 1, which later saves send as their
 * base. The answer can be given before awaiting, because `openFile` calls the host before it
 * returns.
 */
async function open(path: string, content: string): Promise<void> {
  const opened = editor().openFile(path)
  nextCall().resolve(file(path, content))
  await opened
}

beforeEach(() => {
  calls = []
  vi.mocked(callHost as (name: string, payload: Call['payload']) => Promise<unknown>).mockImplementation(
    (name, payload) => new Promise((resolve, reject) => void calls.push({ name, payload, resolve, reject })),
  )
  // Clear first: `setRootContext` changes nothing if the root is the same, so the tabs of the
  // previous test would stay open.
  editor().clearSession()
  editor().setRootContext(root)
})

it('opens a file at its first merge conflict unless a line was requested', async () => {
  const text = 'a\n<<<<<<< ours\nb\n=======\nc\n>>>>>>> theirs\n'
  await open('a.ts', text)
  expect(editor().pendingReveal).toMatchObject({ path: 'a.ts', lineNumber: 2 })
  const opened = editor().openFile('b.ts', null, false, { lineNumber: 5 })
  nextCall().resolve(file('b.ts', text))
  await opened
  expect(editor().pendingReveal).toMatchObject({ path: 'b.ts', lineNumber: 5 })
})

it('reads a file outside the project as an external file, even if its path is relative', async () => {
  const opened = editor().openFile('../notes/a.txt')
  // The relative path is appended to the project's folder without resolving the `..`, and the
  // error message shows the same joined path.
  expect(calls).toMatchObject([
    { name: 'readExternalFile', payload: { absolutePath: '/code/../notes/a.txt' } },
  ])
  nextCall().resolve({ path: 'x', status: 'missing', modifiedAtMs: 0 })
  await expect(opened).rejects.toThrow('File not found: /code/../notes/a.txt')
  // A missing file must leave no trace: neither a tab nor a buffer, and the editor stays closed.
  expect(editor()).toMatchObject({ tabs: [], buffers: {}, overlayMode: null })
})

it('ignores a late answer to an earlier request to open the same file', async () => {
  const first = editor().openFile('a.ts')
  const second = editor().openFile('a.ts')
  // Both requests reach the host, as the second doesn't reuse the first one's read. Answering the
  // second first makes the first answer the late one.
  const [firstRead, secondRead] = [nextCall(), nextCall()]
  secondRead.resolve(file('a.ts', 'new'))
  await second
  firstRead.resolve(file('a.ts', 'old'))
  // The first caller still gets the content that its own read returned. Only the buffer ignores
  // it.
  expect((await first).content).toBe('old')
  expect(editor().buffers['a.ts']).toMatchObject({ content: 'new', isLoading: false })
})

it('opens a file under its new name if it is renamed while it loads', async () => {
  const opened = editor().openFile('src/a.ts')
  // Renaming the folder also changes the paths of files in it, so `src/a.ts` becomes `lib/a.ts`
  // while its read is pending.
  editor().renamePath('src', 'lib')
  nextCall().reject(new Error('gone'))
  // The failed read of the old path leads to a second read under the new one. That happens after
  // the rejection is handled, so wait before looking at the queue.
  await settle()
  expect(calls).toMatchObject([{ payload: { path: 'lib/a.ts' } }])
  nextCall().resolve(file('lib/a.ts', 'text'))
  expect(await opened).toMatchObject({ path: 'lib/a.ts' })
  expect(editor()).toMatchObject({ tabs: ['lib/a.ts'], activePath: 'lib/a.ts' })
})

it('keeps what is typed while a file is saved', async () => {
  await open('a.ts', 'one')
  editor().updateBuffer('a.ts', 'two')
  const saved = editor().saveFile('a.ts')
  await editor().saveFile('a.ts') // Ignored, because a save is in progress.
  editor().updateBuffer('a.ts', 'three')
  expect(calls).toMatchObject([
    { name: 'writeProjectFile', payload: { content: 'two', baseModifiedAtMs: 1 } },
  ])
  nextCall().resolve({ modifiedAtMs: 2 })
  await saved
  // Spreading the current buffer limits the comparison to the four listed fields. The file is
  // still dirty because the buffer has "three" while "two" was written.
  expect(editor().buffers['a.ts']).toEqual({
    ...editor().buffers['a.ts'],
    content: 'three',
    savedContent: 'two',
    modifiedAtMs: 2,
    isDirty: true,
  })
  const refused = editor().saveFile('a.ts')
  nextCall().reject(new Error('The file changed on disk.'))
  await expect(refused).rejects.toThrow('changed on disk')
  expect(editor().buffers['a.ts']).toMatchObject({ isDirty: true })
  // A `saveId` left behind after a failure would make later saves of this file return without
  // writing.
  expect(editor().buffers['a.ts']).not.toHaveProperty('saveId')
})

it("doesn't mark edits as saved if the file was reloaded from disk during the save", async () => {
  await open('a.ts', 'one')
  editor().updateBuffer('a.ts', 'two')
  const saved = editor().saveFile('a.ts')
  const write = nextCall()
  // Typing the saved text again makes the buffer clean, which lets the refresh reload it although
  // the write is still pending.
  editor().updateBuffer('a.ts', 'one')
  const refreshed = editor().refreshOpenBuffers()
  nextCall().resolve(file('a.ts', 'from disk', 5))
  await refreshed
  // The save began with modification time 1, but the buffer now has 5. The answer is therefore not
  // applied, and time 2 must not appear.
  write.resolve({ modifiedAtMs: 2 })
  await saved
  expect(editor().buffers['a.ts']).toMatchObject({
    content: 'from disk',
    savedContent: 'from disk',
    modifiedAtMs: 5,
  })
})

it('shows the latest content of a file that changed twice, whichever read finishes first', async () => {
  await open('a.ts', 'reverted soon')
  // Both refreshes start from the same buffer, so whichever finishes second finds that the buffer
  // has been replaced.
  const looks = [editor().refreshOpenBuffers(), editor().refreshOpenBuffers()]
  nextCall().resolve(file('a.ts', 'reverted', 2))
  await looks[0]
  nextCall().resolve(file('a.ts', 'as before', 3))
  // The second refresh doesn't apply its own answer, because the first has changed the buffer. It
  // reads the file once more, and that third read is the one answered next.
  await settle()
  nextCall().resolve(file('a.ts', 'as before', 3))
  await looks[1]
  expect(editor().buffers['a.ts']).toMatchObject({ content: 'as before', modifiedAtMs: 3 })
})

it('reloads files without unsaved edits, including one that was just saved', async () => {
  await open('a.ts', 'a')
  await open('b.ts', 'b')
  await open('c.ts', 'c')
  editor().updateBuffer('c.ts', 'saved')
  const saved = editor().saveFile('c.ts')
  nextCall().resolve({ modifiedAtMs: 2 })
  await saved
  const refreshed = editor().refreshOpenBuffers()
  // The reads are queued in the order in which the files were opened, so the answers below belong
  // to `a.ts`, `b.ts` and `c.ts`.
  expect(calls.map(({ payload }) => payload.path)).toEqual(['a.ts', 'b.ts', 'c.ts'])
  // Typing replaces the buffer that the refresh started from, so the answer for `a.ts` is dropped
  // and its time stays 1. `b.ts` has the same text on disk and only takes over the new time 9.
  editor().updateBuffer('a.ts', 'typed')
  nextCall().resolve(file('a.ts', 'from disk', 9))
  nextCall().resolve(file('b.ts', 'b', 9))
  // As if an agent had changed the file right after it was saved.
  nextCall().resolve(file('c.ts', 'formatted', 3))
  await refreshed
  expect(editor().buffers).toMatchObject({
    'a.ts': { content: 'typed', modifiedAtMs: 1 },
    'b.ts': { content: 'b', modifiedAtMs: 9 },
    'c.ts': { content: 'formatted', modifiedAtMs: 3 },
  })
})

// Neither way of showing the file gives the test a promise to await, so it checks that one read
// was sent and then waits for the answer to take effect.
it.each([
  ['opened again', () => void editor().openFile('plan.md')],
  ['selected by its tab', () => editor().setActivePath('plan.md')],
])('reloads a file from disk when it is %s', async (_how, show) => {
  await open('plan.md', 'old')
  await open('b.ts', 'b')
  show()
  expect(calls).toHaveLength(1)
  nextCall().resolve(file('plan.md', 'new', 2))
  await settle()
  expect(editor().buffers['plan.md']).toMatchObject({ content: 'new', isDirty: false })
})

// The second file is outside the project, so it is created with its own folder as the location and
// its bare name as the path.
it.each([
  ['a.ts', { projectLocation: { path: '/code' }, path: 'a.ts' }],
  ['/notes/a.ts', { projectLocation: { path: '/notes/' }, path: 'a.ts' }],
])('recreates %s on request if it was deleted on disk', async (path, entry) => {
  await open(path, 'a')
  editor().updateBuffer(path, 'mine')
  const saved = editor().saveFile(path, { overwrites: { path, status: 'missing', modifiedAtMs: 0 } })
  // Three calls follow one another: create the file, read it for its new time 7, then write with 7
  // as the base. `waitFor` is used because each is sent only after the previous answer has been
  // handled.
  await vi.waitFor(() => expect(calls).toMatchObject([{ name: 'createProjectEntry', payload: entry }]))
  nextCall().resolve()
  await vi.waitFor(() => expect(calls).toHaveLength(1))
  nextCall().resolve(file(path, '', 7))
  await vi.waitFor(() => expect(calls).toMatchObject([{ payload: { content: 'mine', baseModifiedAtMs: 7 } }]))
  nextCall().resolve({ modifiedAtMs: 8 })
  await saved
  expect(editor().buffers[path]).toMatchObject({ isDirty: false, savedContent: 'mine', modifiedAtMs: 8 })
})

it('overwrites only the version of a file that the user has seen', async () => {
  await open('a.ts', 'a')
  editor().updateBuffer('a.ts', 'mine')
  const saved = editor().saveFile('a.ts', { overwrites: file('a.ts', 'theirs', 7) })
  await settle()
  // The base is 7, from the version the user agreed to replace, not 1, from when the file was
  // opened. No read comes first.
  expect(calls).toMatchObject([{ payload: { content: 'mine', baseModifiedAtMs: 7 } }])
  nextCall().resolve({ modifiedAtMs: 8 })
  await saved
})

// The last column is the base expected for the second save. If the disk holds "mine", the lost
// save did arrive and its time 7 is used. With "theirs", the base stays 1, the version that the
// user opened.
it.each([
  ['it contains the text that was sent', 'mine', 7],
  ['it contains another text', 'theirs', 1],
])(
  'checks the file on disk before saving again if the answer to a save was lost: %s',
  async (_name, found, baseModifiedAtMs) => {
    await open('a.ts', 'a')
    editor().updateBuffer('a.ts', 'mine')
    const lost = editor().saveFile('a.ts')
    nextCall().reject(new RemoteRequestError('Failed to fetch', 0, 'network'))
    await expect(lost).rejects.toThrow('Failed to fetch')
    // The text differs from what was sent, so the disk content has to be compared with the
    // remembered "mine" and not with the current buffer.
    editor().updateBuffer('a.ts', 'mine, and more')
    const saved = editor().saveFile('a.ts')
    // This answers the read that comes before the second write.
    nextCall().resolve(file('a.ts', found, 7))
    await vi.waitFor(() => expect(calls).toHaveLength(1))
    expect(calls[0]?.payload).toMatchObject({ content: 'mine, and more', baseModifiedAtMs })
    nextCall().resolve({ modifiedAtMs: 8 })
    await saved
  },
)

it('stages a conflicting file when it is saved without conflict markers during a merge', async () => {
  const change = { path: 'a.ts', status: 'U', staged: false, insertions: 0, deletions: 0 }
  const merging = { mergeInProgress: true, headSha: 'a', staged: [], unstaged: [] }
  useGitStatusStore.setState({ statuses: { p: { ...merging, conflictFiles: [change] } as never } })
  await open('a.ts', '')
  // Returns once the write is handled. A `gitStage` call, if there is one, is then left in
  // `calls`.
  const save = async (content: string) => {
    editor().updateBuffer('a.ts', content)
    const saved = editor().saveFile('a.ts')
    nextCall().resolve({ modifiedAtMs: 2 })
    await saved
  }
  await save('<<<<<<< a\n1\n=======\n2\n>>>>>>> b')
  expect(calls).toEqual([])
  await save('1')
  expect(calls).toMatchObject([{ name: 'gitStage', payload: { filePath: 'a.ts' } }])
  expect(useGitStatusStore.getState().statuses.p).toMatchObject({
    conflictFiles: [],
    staged: [{ path: 'a.ts' }],
  })
  // Removes the `gitStage` call. The status below no longer lists a conflict, yet "2" is staged
  // because the file was resolved at the same head commit.
  nextCall()
  useGitStatusStore.setState({ statuses: { p: merging as never } })
  await save('2')
  expect(nextCall()).toMatchObject({ name: 'gitStage' })
  // Resolved files are remembered per head commit, so with head "b" the file counts as an ordinary
  // one.
  useGitStatusStore.setState({ statuses: { p: { ...merging, headSha: 'b' } as never } })
  await save('3')
  expect(calls).toEqual([])
  // Back at head "a" but without a merge or a staged change, saving "4" forgets the file. That is
  // why "5" isn't staged, although the file is listed as staged again by then.
  const givenUp = { ...merging, mergeInProgress: false }
  useGitStatusStore.setState({ statuses: { p: givenUp as never } })
  await save('4')
  useGitStatusStore.setState({ statuses: { p: { ...givenUp, staged: [change] } as never } })
  await save('5')
  expect(calls).toEqual([])
})

it('replaces a preview tab with the next one unless the file was edited', async () => {
  await open('kept.ts', '')
  const preview = async (path: string) => {
    // The third argument opens the file as a preview.
    const opened = editor().openFile(path, null, true)
    nextCall().resolve(file(path, ''))
    await opened
  }
  await preview('a.ts')
  await preview('b.ts')
  expect(editor()).toMatchObject({ tabs: ['kept.ts', 'b.ts'], previewTab: 'b.ts' })
  expect(Object.keys(editor().buffers)).toEqual(['kept.ts', 'b.ts'])
  // Editing turns the preview into a lasting tab, so `c.ts` is added beside `b.ts` instead of
  // replacing it.
  editor().updateBuffer('b.ts', 'x')
  await preview('c.ts')
  expect(editor()).toMatchObject({ tabs: ['kept.ts', 'b.ts', 'c.ts'], previewTab: 'c.ts' })
})

it('closes the editor with its last tab unless it is in fullscreen', async () => {
  await open('a.ts', '')
  editor().closeTab('a.ts')
  expect(editor().overlayMode).toBeNull()
  await open('dir/a.ts', '')
  await open('b.ts', '')
  editor().setOverlayMode('fullscreen')
  editor().cycleTab('next')
  // Removing a folder closes the tabs of files in it, here `dir/a.ts`.
  editor().removePath('dir')
  expect(editor()).toMatchObject({ tabs: ['b.ts'], activePath: 'b.ts' })
  editor().closeTab('b.ts')
  expect(editor()).toMatchObject({ overlayMode: 'fullscreen', activePath: null })
})

it('closes all tabs when the project moves, and ignores late answers for the old folder', async () => {
  const opened = editor().openFile('a.ts')
  // A copy with equal values counts as the same root, so the tab stays. Only the changed path
  // below empties the session.
  editor().setRootContext({ ...root })
  expect(editor().tabs).toEqual(['a.ts'])
  editor().setRootContext({ ...root, projectLocation: { kind: 'posix', path: '/moved' } })
  expect(editor().tabs).toEqual([])
  nextCall().resolve(file('a.ts', 'old'))
  await opened
  expect(editor().buffers).toEqual({})
})

// Plain objects inherit these names, so looking one up without checking for an own entry would
// find a buffer that was never opened.
it.each(['constructor', 'toString', '__proto__'])('opens a file named %s', async (name) => {
  await open(name, 'text')
  expect(Object.values(editor().buffers)).toMatchObject([{ path: name, content: 'text' }])
})

it('saves edits in the new folder after the project has moved, even if a save was in progress', async () => {
  await open('a.ts', 'text')
  editor().updateBuffer('a.ts', 'edited')
  const formerSave = editor().saveFile('a.ts')
  const written = nextCall()
  const project = { id: 'p', name: 'P', location: { kind: 'posix', path: '/moved' } } as Project
  // The file has unsaved text, so the refresh that follows the move doesn't read it. The write to
  // the new folder is thus the only call expected at the end.
  editor().followProject(project)
  written.resolve({ modifiedAtMs: 2 })
  await formerSave
  // The former save wrote to the old folder, so its answer must not mark the text as saved in the
  // new one.
  expect(editor().buffers['a.ts']).toMatchObject({ content: 'edited', isDirty: true })
  void editor().saveFile('a.ts')
  expect(calls).toMatchObject([
    { name: 'writeProjectFile', payload: { projectLocation: { path: '/moved' }, content: 'edited' } },
  ])
})
