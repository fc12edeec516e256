import { notBuiltView } from '../contracts/notBuilt.ts'

export const DeviceWorkspace = notBuiltView('device workspace')
