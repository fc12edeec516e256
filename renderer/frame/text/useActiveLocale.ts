import { useSyncExternalStore } from 'react'
import { i18n } from './i18n.ts'

const subscribe = (listener: () => void) => i18n.on('change', listener)
const readLocale = () => i18n.locale

/** Returns the active locale, and renders again when it changes. */
export const useActiveLocale = () => useSyncExternalStore(subscribe, readLocale, readLocale)
