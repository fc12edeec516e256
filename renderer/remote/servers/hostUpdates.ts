import { notBuilt } from '../../contracts/notBuilt.ts'
import type { RemoteServersActions as Actions } from './types.ts'

export const getHostUpdateState: Actions['getHostUpdateState'] = () => notBuilt('updates of hosts')
export const checkHostUpdate: Actions['checkHostUpdate'] = () => notBuilt('updates of hosts')
export const installHostUpdate: Actions['installHostUpdate'] = () => notBuilt('updates of hosts')
