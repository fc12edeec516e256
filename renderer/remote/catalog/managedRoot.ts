import { NotBuiltError } from '../../contracts/notBuilt.ts'

export function installManagedRootCatalogRuntime(): void {
  throw new NotBuiltError('desktop windows')
}
