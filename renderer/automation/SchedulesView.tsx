/*
 * Binds the shared placeholder screen to the `schedules` key; both props are optional.
 */
import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const SchedulesView = notBuiltScreen<{
  desktopId?: string
  onDesktopChange?: (desktopId: string) => void
}>('schedules')
