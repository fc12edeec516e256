import { notBuilt } from '../../contracts/notBuilt.ts'

/** Opens the session to the window's own back end. */
export const startManagedLoopback = () => notBuilt('desktop windows')
