import { notBuiltView } from '../../contracts/notBuilt.ts'

export const MobileWorkspacePage = notBuiltView('phone workspace page')
