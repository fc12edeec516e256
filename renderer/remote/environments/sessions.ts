import { notBuiltPort } from '../../contracts/notBuilt.ts'
import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'

export const disposeEnvironmentSessionsOf = notBuiltPort(
  'environments',
  (_parent: EnvironmentParentRef) => undefined,
)
