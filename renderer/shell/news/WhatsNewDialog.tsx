import { notBuiltView } from '../../contracts/notBuilt.ts'

export const WhatsNewDialog = notBuiltView('news of a version')
