import { NotBuiltError } from '../../contracts/notBuilt.ts'
import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'

export function disposeEnvironmentSessionsOf(_parent: EnvironmentParentRef): void {
  throw new NotBuiltError('environments')
}
