import type { ClientDraftDatabase } from './drafts/clientDraftDatabase.ts'

/*
 * What the stores need of folders above them, which they must not import. Start-up fills these with
 * `fillStatePorts` before the first render.
 */

export interface StatePorts {
  /** None where the browser has no database: drafts are then kept without a journal, files without a copy. */
  clientDrafts: ClientDraftDatabase | null
  /** Counts what users do, with their consent. */
  captureAnalyticsEvent: (name: string, properties: Record<string, unknown>) => void
}

export const ports: StatePorts = {
  clientDrafts: null,
  captureAnalyticsEvent: () => undefined,
}

export function fillStatePorts(filled: Partial<StatePorts>): void {
  Object.assign(ports, filled)
}
