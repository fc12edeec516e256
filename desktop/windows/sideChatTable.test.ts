/*
 * Checks the side chat table at three levels: its pure functions, a round trip through a saved
 * file, and the timer that runs after a side chat's window has closed. The first two start from
 * the same table, which is safe to share because each function returns a new one.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { newThread } from '../../host/threads/newThread.ts'
import type { Windows } from './openWindows.ts'
import { readSideChats, saveSideChats } from './savedSideChats.ts'
import { createSideChats } from './sideChats.ts'
import type { ShellWindow } from './shellWindow.ts'
import {
  bindSideChat,
  closeSideChat,
  NO_SIDE_CHATS,
  panelStateOf,
  placeSideChat,
  type KeptSideChat,
} from './sideChatTable.ts'

const chat = (id: string, sourceId: string): KeptSideChat => ({
  id,
  source: newThread(
    { id: sourceId, projectId: 'project', title: '', agentKind: 'practice', config: { model: 'quick' } },
    {},
  ),
  title: id,
  context: null,
  prompt: 'Why?',
  autoStart: true,
})
/**
 * Binding a thread id also clears `autoStart`, so this side chat has the thread `child` and won't
 * send its prompt again.
 */
const started = bindSideChat(placeSideChat(NO_SIDE_CHATS, chat('one', 'a'), 'panel'), 'one', {
  prompt: 'Why?',
  threadId: 'child',
})

// `chat` returns an entry without a thread id and with `autoStart` set, like a caller that doesn't
// know the thread yet. In the first case, the table must therefore supply `child` from its own
// entry.
it.each([
  [
    "does not start a side chat's thread again when an older copy of the side chat is opened",
    placeSideChat(started, chat('one', 'a'), 'panel'),
    { panel: { existingThreadId: 'child', autoStart: false }, disposing: [] },
  ],
  [
    "keeps a side chat's thread when only its draft is saved",
    bindSideChat(started, 'one', { prompt: 'And?' }),
    { panel: { prompt: 'And?' }, threadIds: ['child'] },
  ],
  [
    'hides the thread of an old side chat when a new one replaces it',
    placeSideChat(started, chat('two', 'a'), 'panel'),
    { panels: [{ id: 'two' }], threadIds: [], hiddenThreadIds: ['child'], disposing: [{ id: 'one' }] },
  ],
  [
    "keeps a side chat in the panel when another thread's side chat opens in a window",
    placeSideChat(started, chat('two', 'b'), 'window'),
    { panel: { id: 'one' }, panels: [{ id: 'one' }, { id: 'two' }], detachedIds: ['two'] },
  ],
  [
    'does not reopen a closed side chat when its draft arrives late',
    bindSideChat(closeSideChat(started, 'one'), 'one', { prompt: 'Late', threadId: 'child' }),
    { panel: null, panels: [], threadIds: [] },
  ],
])('the table of side chats %s', (_name, table, expected) => {
  expect(panelStateOf(table)).toMatchObject(expected)
})

function savedFile(): string {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-side-chats-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return join(folder, 'side-chats.json')
}

it('restores side chats in the panel after a restart, without starting them', () => {
  const file = savedFile()
  // Closing `one` moves it to `disposing`, because it has a thread. That list is saved, so `child`
  // is still hidden after the restart. The detached ids are not saved, so `two` loses its window.
  const unsent = placeSideChat(closeSideChat(started, 'one'), chat('two', 'b'), 'window')
  saveSideChats(file, unsent)
  expect(panelStateOf(readSideChats(file))).toMatchObject({
    panels: [{ id: 'two', prompt: 'Why?', autoStart: false }],
    detachedIds: [],
    hiddenThreadIds: ['child'],
  })
})

it.each<[string, string[], string[]]>([
  ['keeps a side chat whose window is closed, but does not show it in the panel', ['main'], []],
  ['remembers that a side chat was in a window when the browser quit', [], ['one']],
])('the desktop shell %s', async (_name, openKinds, detachedIds) => {
  // The fake timers must be in place before `windowClosed` schedules its delayed check.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const find = (kind: string) => (openKinds.includes(kind) ? {} : undefined)
  const windows = { all: () => [], find, show: () => Promise.resolve() }
  const sideChats = createSideChats(() => windows as unknown as Windows, savedFile())
  await sideChats.open({ ...chat('one', 'a'), existingThreadId: 'child' }, 'window')
  // The link marks a window that had appeared. Without one, the side chat would move to the panel
  // instead of being hidden.
  sideChats.windowClosed({ kind: 'sideChat', key: 'one', link: {} } as ShellWindow)
  vi.runAllTimers()
  // With a main window, the delayed check removes `one` from `detachedIds` but keeps its entry.
  // Without one, the check returns early and the id stays.
  expect(sideChats.state()).toMatchObject({ panel: null, panels: [{ id: 'one' }], detachedIds })
})
