import { notBuiltView } from '../contracts/notBuilt.ts'

export const SettingsOverlay = notBuiltView('settings')
