import { notBuiltView } from '../../contracts/notBuilt.ts'

export const HtmlVisualSourceCard = notBuiltView<{ html: string; title?: string }>('HTML source card')
