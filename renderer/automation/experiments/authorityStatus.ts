/*
 * Keeps one status for the whole window in a store that works outside React too, with a getter, a
 * subscription and a hook as its readers.
 */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

export type ExperimentAuthorityStatus =
  | { status: 'idle' | 'offline' | 'unsupported' | 'ready'; message?: undefined }
  | { status: 'failed'; message: string }

const published = createStore<ExperimentAuthorityStatus>(() => ({ status: 'idle' }))

/** Whether this window can change experiments. Stays `idle` except in the desktop app with its own host. */
export const getManagedExperimentAuthorityStatus = published.getState
export const subscribeManagedExperimentAuthorityStatus: (listener: () => void) => () => void =
  published.subscribe

/**
 * Selects only `status`, so a changed message alone doesn't render again.
 */
export const useExperimentAuthorityStatus = () => useStore(published, ({ status }) => status)

export function publishExperimentAuthorityStatus(next: ExperimentAuthorityStatus): void {
  const { status, message } = published.getState()
  // Replaces the state, because merging `ready` into `failed` would keep the old message.
  if (next.status !== status || next.message !== message) published.setState(next, true)
}
