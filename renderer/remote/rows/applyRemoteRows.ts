import type { Project } from '../../contracts/records/project.ts'
import type { Thread } from '../../contracts/records/thread.ts'
import { NotBuiltError } from '../../contracts/notBuilt.ts'

export interface RemoteRowsOptions {
  /** The rows are some of the host's; without it they are all it has, and others go. */
  partial?: boolean
  /** Host ids of threads whose rows here are newer. */
  preserveThreadIds?: ReadonlySet<string>
  /** Host ids of the threads that the host sent just now: only those may come back after they were deleted here. */
  servedThreadIds?: ReadonlySet<string>
}

/** Copies rows of a paired host, as the host sends them, into the application store. */
export function applyRemoteRows(
  _connectionKey: string,
  _projects?: readonly Project[],
  _threads?: readonly Thread[],
  _options: RemoteRowsOptions = {},
): void {
  throw new NotBuiltError('rows of paired hosts')
}
