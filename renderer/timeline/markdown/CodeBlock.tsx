import { notBuiltView } from '../../contracts/notBuilt.ts'

export const CodeBlock = notBuiltView<{ text: string; lang: string; className?: string }>('code block')
