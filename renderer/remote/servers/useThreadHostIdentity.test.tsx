/*
 * Checks that the hook returns no host id while the managed authority is idle, and that it renders
 * again with the id once the authority reports that it is ready.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useThreadHostIdentity } from './useThreadHostIdentity.ts'

/**
 * Has to be hoisted, because `vi.mock` factories run before the module's ordinary constants are
 * initialised.
 */
const authority = vi.hoisted(() => ({
  status: { status: 'idle' } as object,
  listeners: new Set<() => void>(),
}))
vi.mock('../../runtime/managed/authority.ts', async (load) => ({
  ...(await load<object>()),
  getManagedAuthorityStatus: () => authority.status,
  subscribeManagedAuthorityStatus(listener: () => void) {
    authority.listeners.add(listener)
    return () => authority.listeners.delete(listener)
  },
}))
vi.mock('../catalog/managedHost.ts', async (load) => ({
  ...(await load<object>()),
  isManagedRootHost: () => true,
}))

it("names a desktop's own host as soon as that is ready", async () => {
  const { result, act } = await renderHook(() => useThreadHostIdentity('t1'))
  expect(result.current).toEqual({ hostId: undefined, threadId: 't1' })
  await act(() => {
    // The status is replaced before the listeners run, because they cause the hook to read it
    // again.
    authority.status = { status: 'ready', authority: { ref: { kind: 'managed', hostDesktopId: 'desk' } } }
    for (const listener of authority.listeners) listener()
  })
  expect(result.current).toEqual({ hostId: 'desk', threadId: 't1' })
})
