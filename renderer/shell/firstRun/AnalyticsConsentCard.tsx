import { notBuiltView } from '../../contracts/notBuilt.ts'

export const AnalyticsConsentCard = notBuiltView('consent card')
