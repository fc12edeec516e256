import type { DevicePreviewSession } from '../live/useDevicePreviewSession.ts'

/** The live picture as the workspace has it. */
export type LiveView = DevicePreviewSession & {
  /** It is what the user wants to see now, whether it has come or not. */
  isActive: boolean
}
