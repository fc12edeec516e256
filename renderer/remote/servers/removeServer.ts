import { notBuilt } from '../../contracts/notBuilt.ts'
import type { RemoteServersActions } from './types.ts'

export const removeServer: RemoteServersActions['removeServer'] = () => notBuilt('removing a host')
