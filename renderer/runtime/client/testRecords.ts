/*
 * Builds a complete idle thread for tests; only the id, which also serves as the title, differs
 * between calls.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'

export const testThread = (id: string): Thread => ({
  id,
  projectId: 'p1',
  title: id,
  agentKind: 'practice',
  config: { model: 'm' },
  status: 'idle',
  attention: 'none',
  canResumeWithConfig: true,
  archived: false,
  done: false,
  starred: false,
  presentationMode: 'gui',
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
})
