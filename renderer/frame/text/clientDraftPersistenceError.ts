import { t } from './t.ts'

/** What the user is told when unsent text or an attachment can't be saved in this browser. */
export const clientDraftPersistenceError = (cause?: unknown): Error => new Error(t('f81P7d'), { cause }) // Your draft couldn't be saved
