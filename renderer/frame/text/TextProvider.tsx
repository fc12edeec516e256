import { type ReactNode, useMemo, useSyncExternalStore } from 'react'
import { i18n } from './i18n.ts'
import { t, TextContext, type Translate } from './t.ts'

const subscribe = (listener: () => void) => i18n.on('change', listener)
const readLocale = () => i18n.locale

/** The active locale, followed as it changes. */
export const useActiveLocale = () => useSyncExternalStore(subscribe, readLocale)

export function TextProvider({ children }: { children: ReactNode }) {
  const locale = useActiveLocale()
  // oxlint-disable-next-line react/exhaustive-deps -- a new language needs a new function
  const translate = useMemo<Translate>(() => (id, values) => t(id, values), [locale])
  return <TextContext value={translate}>{children}</TextContext>
}
