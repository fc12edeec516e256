import type { SettingsWrite } from './settingsWrite.ts'

/** The calls through which this window reads and changes the settings of its host. */
export interface SettingsHost {
  /** The document as stored: it may be old or damaged. */
  getSharedSettings: () => Promise<unknown>
  /** What the change doesn't name stays. It comes without agents' credentials; the host keeps those it has. */
  setSharedSettings: (change: SettingsWrite) => Promise<unknown>
  /** A change was refused and is undone, and no caller waits to tell the user. */
  reportRefusal?: (error: unknown) => void
  setAgentSecretSetting: (secret: { agentKind: string; key: string; value: string }) => Promise<unknown>
  /** Tells that the stored document changed. Absent where a host never tells. */
  onSharedSettingsChanged?: ((listener: () => void) => () => void) | undefined
}

/** Filled by start-up before it calls `startSharedSettings`. */
export const ports: { settingsHost: SettingsHost | undefined } = { settingsHost: undefined }
