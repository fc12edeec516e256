import type { DevicePreviewSession } from '../live/useDevicePreviewSession.ts'

export type LiveView = DevicePreviewSession & {
  /** Whether the user wants to see the live preview now, even if it hasn't loaded yet. */
  isActive: boolean
}
