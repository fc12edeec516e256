/*
 * Runs real saves through the editor store against a fake host, to check which changes on disk are
 * merged silently and which lead to a question. Each case opens a file, edits its first line,
 * changes the disk behind the editor's back and then saves. The outcome is the number of questions
 * together with the text that ends up on disk.
 */
import { expect, it, vi } from 'vitest'
import { callHost } from '../../runtime/bridge.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { askToOverwrite } from './askToOverwrite.tsx'
import { saveOpenFile } from './saveOpenFile.ts'

vi.mock('../../runtime/bridge.ts', () => ({ callHost: vi.fn() }))
// Declines each question, so a case with one must leave the other text on disk.
vi.mock('./askToOverwrite.tsx', () => ({ askToOverwrite: vi.fn(async () => false) }))

const OLD = 'a\nb\nc\nd\n'
const MINE = 'mine\nb\nc\nd\n'

it.each([
  ['saves without a question if the disk has the old text again', OLD, { questions: 0, saved: MINE }],
  ['merges changes to other lines', 'a\nb\nc\ntheirs\n', { questions: 0, saved: 'mine\nb\nc\ntheirs\n' }],
  ['merges identical changes', 'mine\nb\nc\nd\ne\n', { questions: 0, saved: 'mine\nb\nc\nd\ne\n' }],
  [
    'asks first if the same line was changed',
    'theirs\nb\nc\nd\n',
    { questions: 1, saved: 'theirs\nb\nc\nd\n' },
  ],
  [
    'asks first if adjacent lines were changed',
    'a\ntheirs\nc\nd\n',
    { questions: 1, saved: 'a\ntheirs\nc\nd\n' },
  ],
])('saving a file that has changed on disk: %s', async (_name, writtenAnew, { questions, saved }) => {
  vi.mocked(askToOverwrite).mockClear()
  let disk = { path: 'a.ts', status: 'ready', content: OLD, modifiedAtMs: 1 }
  const host = async (name: string, payload: { content?: string; baseModifiedAtMs?: number }) => {
    if (name !== 'writeProjectFile') return disk
    // Refuses a write that isn't based on the current disk version, with the error code that makes
    // `saveOpenFile` compare the texts.
    if (payload.baseModifiedAtMs !== disk.modifiedAtMs) {
      throw Object.assign(new Error('Changed'), { code: 'file_changed' })
    }
    disk = { ...disk, content: payload.content!, modifiedAtMs: disk.modifiedAtMs + 1 }
    return disk
  }
  vi.mocked(callHost as unknown as typeof host).mockImplementation(host)
  const editor = useFileEditorStore.getState()
  editor.clearSession()
  editor.setRootContext({
    projectId: 'p',
    projectName: 'P',
    projectLocation: { kind: 'posix', path: '/code' },
    rootLabel: 'P',
  })
  await editor.openFile('a.ts')
  editor.updateBuffer('a.ts', MINE)
  // The new time differs from the loaded 1, so the old text counts as a change too.
  disk = { ...disk, content: writtenAnew, modifiedAtMs: 3 }
  saveOpenFile()
  // `saveOpenFile` returns before the save has ended, so poll for the result.
  await vi.waitFor(() =>
    expect([vi.mocked(askToOverwrite).mock.calls.length, disk.content]).toEqual([questions, saved]),
  )
})
