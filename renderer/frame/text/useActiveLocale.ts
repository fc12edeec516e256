import { useSyncExternalStore } from 'react'
import { i18n } from './i18n.ts'

const subscribe = (listener: () => void) => i18n.on('change', listener)
const readLocale = () => i18n.locale

/** The active locale, followed as it changes. */
export const useActiveLocale = () => useSyncExternalStore(subscribe, readLocale, readLocale)
