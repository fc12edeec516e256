import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const UsagePanel = notBuiltScreen('usage')
