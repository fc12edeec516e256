import type { ClientDraftDatabase } from './drafts/clientDraftDatabase.ts'

/*
 * What the draft stores need from a module that they can't import, because that would create a cycle.
 * `fillStatePorts` sets it at start, before the first render.
 */

export interface StatePorts {
  /**
   * The browser's database for copies of attached files, and for sent drafts until their host has accepted
   * them. Null if the browser has no database.
   */
  clientDrafts: ClientDraftDatabase | null
}

export const ports: StatePorts = {
  clientDrafts: null,
}

export function fillStatePorts(filled: Partial<StatePorts>): void {
  Object.assign(ports, filled)
}
