import { notBuiltView } from '../../contracts/notBuilt.ts'

export const MarkdownOrPlainText = notBuiltView<{ text: string }>('markdown text')
