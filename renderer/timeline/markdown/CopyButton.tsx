import { notBuiltView } from '../../contracts/notBuilt.ts'

export const CopyButton = notBuiltView<{ text: string; label: string; className?: string }>('copy button')
