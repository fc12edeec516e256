import { afterEach, expect, it, vi } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { showRemoteUserNotification } from './showRemoteUserNotification.ts'

afterEach(() => void vi.unstubAllGlobals())

it('takes a notification back once the agent was answered elsewhere', async () => {
  const events: string[] = []
  class FakeNotification {
    static permission = 'granted'
    constructor(title: string) {
      events.push(title)
    }
    close() {
      events.push('closed')
    }
  }
  vi.stubGlobal('Notification', FakeNotification)
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  const become = (status: 'working' | 'needs_approval') =>
    useAppStore.setState({ threads: [testThread('t1', { status })] })

  become('working')
  showRemoteUserNotification({
    threadId: 't1',
    projectId: 'p1',
    title: 'Bake',
    outcome: 'needs_approval',
    isTerminal: false,
  })
  await expect.poll(() => events).toEqual(['Bake'])
  for (const status of ['needs_approval', 'working', 'needs_approval'] as const) become(status)
  // It asks again.
  await new Promise((done) => setTimeout(done, 1200))
  expect(events).toEqual(['Bake'])
  become('working')
  await expect.poll(() => events, { timeout: 5000 }).toEqual(['Bake', 'closed'])
})
