import { NotBuiltError } from '../contracts/notBuilt.ts'

export function installManagedExperimentAuthorityRuntime(): void {
  throw new NotBuiltError('experiments')
}
