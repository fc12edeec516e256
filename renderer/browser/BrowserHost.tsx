import { notBuiltView } from '../contracts/notBuilt.ts'

export const BrowserHost = notBuiltView('browser panel')
