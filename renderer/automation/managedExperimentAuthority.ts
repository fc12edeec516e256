import { notBuilt } from '../contracts/notBuilt.ts'

export const installManagedExperimentAuthorityRuntime = () => notBuilt('experiments')
