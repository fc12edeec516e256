import type { ClientDraftDatabase } from './drafts/clientDraftDatabase.ts'

/*
 * What the stores and their selectors need of folders above them, which they must not import. Start-up fills these
 * with `fillStatePorts` before the first render; the members named like hooks are hooks.
 */

export interface StatePorts {
  /** None where the browser has no database: drafts are then kept without a journal, files without a copy. */
  clientDrafts: ClientDraftDatabase | null
}

export const ports: StatePorts = {
  clientDrafts: null,
}

export function fillStatePorts(filled: Partial<StatePorts>): void {
  Object.assign(ports, filled)
}
