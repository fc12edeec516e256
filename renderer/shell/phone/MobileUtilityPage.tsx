import { notBuiltView } from '../../contracts/notBuilt.ts'

export const MobileUtilityPage = notBuiltView('pages')
