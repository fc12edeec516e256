import type { ClientDraftDatabase } from './drafts/clientDraftDatabase.ts'

/*
 * What the stores and their selectors need from modules that they must not import. `fillStatePorts` sets
 * these functions and values at start, before the first render.
 */

export interface StatePorts {
  /** Null if the browser has no database. Drafts then have no journal, and unsaved files no copy. */
  clientDrafts: ClientDraftDatabase | null
}

export const ports: StatePorts = {
  clientDrafts: null,
}

export function fillStatePorts(filled: Partial<StatePorts>): void {
  Object.assign(ports, filled)
}
