/*
 * Gives thread tests a pretend browser window: fake timers, a stubbed document and animation
 * frames, ports answered by the test host, and a store that holds its thread. Opening and closing
 * belong together, because both change module-wide state that the next test would inherit.
 */
import { vi } from 'vitest'
import { appNotices } from '../state/app/notices.ts'
import { useAppStore } from '../state/app/store.ts'
import { fillThreadPorts, ports } from './ports.ts'
import { getRuntimeEventPipeline, sequenceResumeTracker } from './events/getRuntimeEventPipeline.ts'
import type { TestThreadHost } from './testThreadHost.ts'

/**
 * Copied at import, before a test fills the ports, so that closing can put the first ones back.
 */
const initialPorts = { ...ports }
const initialState = useAppStore.getInitialState()

/** Sets up a test window that shows the host's thread, with fake timers. */
export function openTestWindow(host: TestThreadHost, isShown = true): void {
  vi.useFakeTimers()
  vi.stubGlobal('document', {
    hidden: false,
    addEventListener: () => undefined,
    removeEventListener: () => undefined,
  })
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => setTimeout(callback, 16))
  // Passes the fake clearTimeout, because the timers were replaced above.
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
  fillThreadPorts(host.ports())
  useAppStore.setState({
    threads: [host.thread],
    view: isShown ? { kind: 'thread', panes: [host.thread.id] } : { kind: 'home' },
  })
}

export function closeTestWindow(): void {
  getRuntimeEventPipeline().clear()
  sequenceResumeTracker.clearSequenceTracking()
  // Must come before the store is reset, because the ids are read from its thread list.
  for (const { id } of useAppStore.getState().threads) appNotices.threadForgotten.send(id)
  useAppStore.setState(initialState, true)
  Object.assign(ports, initialPorts)
  vi.unstubAllGlobals()
  vi.useRealTimers()
}

/** Advances the clock far enough for reads, frames and delayed work, but not for retries. */
export const settle = (ms = 500) => vi.advanceTimersByTimeAsync(ms)
