import { expect, it } from 'vitest'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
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
  source: { id: sourceId } as Thread,
  title: id,
  context: null,
  prompt: 'Why?',
  autoStart: true,
})
const started = bindSideChat(placeSideChat(NO_SIDE_CHATS, chat('one', 'a'), 'panel'), 'one', {
  prompt: 'Why?',
  threadId: 'child',
})

it.each([
  [
    'keeps the thread when an older copy is opened again, and does not start twice',
    placeSideChat(started, chat('one', 'a'), 'panel'),
    { panel: { existingThreadId: 'child', autoStart: false }, disposing: [] },
  ],
  [
    'keeps the thread when only a draft is handed in',
    bindSideChat(started, 'one', { prompt: 'And?' }),
    { panel: { prompt: 'And?' }, threadIds: ['child'] },
  ],
  [
    "ends a thread's side chat when it gets another, and keeps its thread hidden",
    placeSideChat(started, chat('two', 'a'), 'panel'),
    { panels: [{ id: 'two' }], threadIds: [], hiddenThreadIds: ['child'], disposing: [{ id: 'one' }] },
  ],
  [
    "leaves the panel alone when another thread's side chat gets a window",
    placeSideChat(started, chat('two', 'b'), 'window'),
    { panel: { id: 'one' }, panels: [{ id: 'one' }, { id: 'two' }], detachedIds: ['two'] },
  ],
  [
    'does not bring a closed one back with its late draft',
    bindSideChat(closeSideChat(started, 'one'), 'one', { prompt: 'Late', threadId: 'child' }),
    { panel: null, panels: [], threadIds: [] },
  ],
])('%s', (_name, table, expected) => {
  expect(panelStateOf(table)).toMatchObject(expected)
})
