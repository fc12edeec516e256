import { NotBuiltError } from '../../contracts/notBuilt.ts'

/** The host below which environments of a machine are reached. */
export type EnvironmentParentRef =
  | { kind: 'managed'; hostDesktopId: string }
  | { kind: 'connection'; connectionId: string }

export type ManagedAuthorityStatus =
  | { status: 'idle' }
  | { status: 'ready'; authority: { ref: Extract<EnvironmentParentRef, { kind: 'managed' }> } }
  | { status: 'failed'; message: string; retrying: boolean }

export function getManagedAuthorityStatus(): ManagedAuthorityStatus {
  throw new NotBuiltError('desktop windows')
}

export function subscribeManagedAuthorityStatus(_listener: () => void): () => void {
  throw new NotBuiltError('desktop windows')
}
