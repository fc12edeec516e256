/*
 * Creates the profile settings page with the shared `notBuiltScreen` helper.
 */
import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const ProfileSettingsPage = notBuiltScreen('profile')
