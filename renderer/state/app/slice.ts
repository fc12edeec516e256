import type { AppEnv } from './env.ts'
import type { AppState } from './types.ts'

/**
 * Applies a patch, or the patch that a function returns for the current state. A patch without changes
 * notifies no subscribers.
 */
export type Patch = (patch: Partial<AppState> | ((state: AppState) => Partial<AppState>)) => void

/**
 * One part of the application store. It may read and patch all of the state. `env` provides the clock, new
 * ids and other stores.
 */
export type Slice<S> = (set: Patch, get: () => AppState, env: AppEnv) => S

/** The patch of an action that changes nothing. */
export const unchanged: Partial<AppState> = {}
