import { i18n } from './i18n.ts'

/** The separator between a label and its value, if they are joined at runtime. French adds a space. */
export const colon = (): string => (i18n.locale === 'fr' ? '\u00a0: ' : ': ')
