import { useMemo } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
import { type LocalizedPlugin, localizePlugin } from './localizePlugin.ts'
import { selectPluginsForScope, useEnsurePluginsLoaded, usePluginsStore } from './usePluginsStore.ts'

/**
 * Returns the plugins for a project, from the host that has the project. Without one, returns those of this
 * window's host.
 */
export function useLocalizedPlugins(location?: ProjectLocation): LocalizedPlugin[] {
  useEnsurePluginsLoaded(location)
  const plugins = usePluginsStore((state) => selectPluginsForScope(state, location))
  const locale = useActiveLocale()
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the texts depend on the language
  return useMemo(() => plugins.map(localizePlugin), [plugins, locale])
}
