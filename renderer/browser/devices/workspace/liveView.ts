import type { DevicePreviewSession } from '../live/useDevicePreviewSession.ts'

/** The live preview as the workspace uses it. */
export type LiveView = DevicePreviewSession & {
  /** Whether the user wants to see the live preview now, even if it hasn't loaded yet. */
  isActive: boolean
}
