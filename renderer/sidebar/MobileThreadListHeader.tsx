import { notBuiltView } from '../contracts/notBuilt.ts'

export const MobileThreadListHeader = notBuiltView<{ connected: boolean }>('header of a phone’s thread list')
