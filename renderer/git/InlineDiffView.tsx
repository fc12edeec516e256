import { notBuiltView } from '../contracts/notBuilt.ts'

export const InlineDiffView = notBuiltView('inline diff')
