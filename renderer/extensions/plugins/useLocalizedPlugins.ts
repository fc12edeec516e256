import { useMemo } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
import { type LocalizedPlugin, localizePlugin } from './localizePlugin.ts'
import { selectPluginsForScope, useEnsurePluginsLoaded, usePluginsStore } from './usePluginsStore.ts'

/** The plugins of the window's host, in a project or without one. */
export function useLocalizedPlugins(location?: ProjectLocation): LocalizedPlugin[] {
  useEnsurePluginsLoaded(location)
  const plugins = usePluginsStore((state) => selectPluginsForScope(state, location))
  const locale = useActiveLocale()
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the texts follow the language
  return useMemo(() => plugins.map(localizePlugin), [plugins, locale])
}
