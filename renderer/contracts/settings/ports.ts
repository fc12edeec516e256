import type { SettingsWrite } from './settingsWrite.ts'

/** The calls with which this window reads and changes the settings of its host. */
export interface SettingsHost {
  /** Returns the settings document as stored, which may be old or damaged. */
  getSharedSettings: () => Promise<unknown>
  /**
   * Settings that the change doesn't include stay as they are. The change never contains agents' credentials,
   * and the host keeps those that it has.
   */
  setSharedSettings: (change: SettingsWrite) => Promise<unknown>
  /**
   * Tells the user that the host refused a change, which was then undone. Not called if the code that made
   * the change waits for the host's answer, because it reports the refusal itself.
   */
  reportRefusal?: (error: unknown) => void
  setAgentSecretSetting: (secret: { agentKind: string; key: string; value: string }) => Promise<unknown>
  /**
   * Calls the listener when the settings that the host stores have changed. Absent if the host doesn't report
   * changes.
   */
  onSharedSettingsChanged?: ((listener: () => void) => () => void) | undefined
}

/** Set at start-up, before `startSharedSettings` is called. */
export const ports: { settingsHost: SettingsHost | undefined } = { settingsHost: undefined }
