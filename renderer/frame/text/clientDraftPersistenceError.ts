import { t } from './t.ts'

/** What the user is told when unsent text or an attachment can't be saved in this browser. */
export const clientDraftPersistenceError = (cause?: unknown): Error =>
  new Error(t("A draft couldn't be saved on this device."), { cause })
