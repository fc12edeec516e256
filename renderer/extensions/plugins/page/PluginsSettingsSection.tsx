/*
 * Chooses the plugins page for the settings: with a connection key the gate for a paired machine,
 * otherwise the page of this window's own host. The local page joins the localized plugins, the
 * catalogs and the store's loading state for one project location and passes them to PluginsPage.
 */
import { useEffect } from 'react'
import { currentPlatform } from '../../../runtime/values/platform.ts'
import { usePluginMarketplace } from '../marketplace/usePluginMarketplace.ts'
import { useLocalizedPlugins } from '../useLocalizedPlugins.ts'
import { pluginScopeKey, usePluginsStore } from '../usePluginsStore.ts'
import { PairedPluginsGate } from './PairedPluginsPage.tsx'
import { PluginsPage } from './PluginsPage.tsx'
import { useFocusedProjectLocation } from './useFocusedProjectLocation.ts'

type Props = { connectionKey?: string | undefined; hostPlatform?: string | undefined }

export function PluginsSettingsSection({ connectionKey, hostPlatform }: Props) {
  return connectionKey ? (
    <PairedPluginsGate connectionKey={connectionKey} hostPlatform={hostPlatform} />
  ) : (
    <LocalPluginsPage />
  )
}

/** The plugins of this window's own host. */
function LocalPluginsPage() {
  // With undefined as the key, only a project without a connection key can match.
  const location = useFocusedProjectLocation(undefined)
  const key = pluginScopeKey(location)
  const plugins = useLocalizedPlugins(location)
  const catalog = usePluginMarketplace(location)
  // A scope that isn't in the record yet counts as not loaded.
  const isLoaded = usePluginsStore((state) => state.loadedScopes[key] === true)
  const error = usePluginsStore((state) => state.error)
  // Serves the effect and the retry button. The void matters for the effect, because React would
  // take a returned promise for a cleanup function.
  const rescan = () => void usePluginsStore.getState().load({ projectLocation: location, rescan: true })
  // Scan the folders again, because they can change without the app.
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the key stands for the location
  useEffect(rescan, [key])
  return (
    <PluginsPage
      plugins={plugins}
      hostPlatform={currentPlatform() ?? 'linux'}
      catalog={catalog}
      loading={!isLoaded}
      loadError={error !== undefined}
      onRetry={rescan}
    />
  )
}
