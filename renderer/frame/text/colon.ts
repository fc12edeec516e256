import { i18n } from './i18n.ts'

/** Between a label and what it is about, where the two are put together only here. French sets it apart. */
export const colon = (): string => (i18n.locale === 'fr' ? '\u00a0: ' : ': ')
