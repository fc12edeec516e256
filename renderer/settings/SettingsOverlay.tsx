/*
 * A placeholder screen that accepts an optional `onBack` from its caller.
 */
import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const SettingsOverlay = notBuiltScreen<{ onBack?: () => void }>('settings')
