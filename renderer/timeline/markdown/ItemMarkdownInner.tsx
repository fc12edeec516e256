import { notBuiltView } from '../../contracts/notBuilt.ts'

export const ItemMarkdownInner = notBuiltView('markdown renderer')
