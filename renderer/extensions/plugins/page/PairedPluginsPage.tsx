/*
 * Shows and changes the plugins of a paired host through its connection. The gate waits for the
 * host's settings and then mounts the page, which builds a PluginHost whose catalog and account
 * calls go to that host and whose switches are written to its settings. The plugin list is fetched
 * from the host separately and feeds both the page and the marketplace hook. Everything below the
 * provider can therefore work on a plugin without knowing which machine it is on.
 */
import { useMemo } from 'react'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import type { PluginEntry } from '../../../contracts/records/extensions/plugin.ts'
import { hostProjectLocation, locationHostPath } from '../../../contracts/records/projects/location.ts'
import {
  type InstalledPlugins,
  withoutPlugin,
  withPluginEnabled,
  withPluginInstalled,
  withPluginMcpServerEnabled,
  withPluginRenamed,
  withPluginSkillEnabled,
} from '../../../contracts/settings/installedPlugins.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import {
  refreshHostSettings,
  updateHostSettings,
  useHostSettings,
} from '../../../remote/settings/hostSettings.ts'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { usePairedHostSettingsView } from '../../../settings/widgets/usePairedHostSettingsView.ts'
import { HostSettingsStatus } from '../../../settings/widgets/useHostSettingsScope.tsx'
import { t } from '../../../frame/text/t.ts'
import { type PluginHost, PluginHostProvider } from '../host/pluginHost.tsx'
import { localizePlugin } from '../localizePlugin.ts'
import { usePluginMarketplace } from '../marketplace/usePluginMarketplace.ts'
import { pluginScopeKey } from '../usePluginsStore.ts'
import { PluginsPage } from './PluginsPage.tsx'
import { useFocusedProjectLocation } from './useFocusedProjectLocation.ts'

type Props = { connectionKey: string; hostPlatform: string | undefined }

/**
 * Shows the plugins of a paired host as soon as its settings are loaded. Loads them again after a reconnect,
 * because the host may have been updated.
 */
export function PairedPluginsGate({ connectionKey, hostPlatform }: Props) {
  const scope = usePairedHostSettingsView(connectionKey)
  const { generation, error } = useHostSettings(connectionKey) ?? {}
  const { installedPlugins, disabledBuiltInMcpServers } = scope.settings ?? {}
  // Ready settings without installedPlugins come from a host that doesn't support plugins, which
  // gets its own message below. A load error takes precedence over both that message and the
  // general status.
  if (scope.status !== 'ready' || !installedPlugins)
    return (
      <SettingsPage title={t('Plugins')}>
        {generation !== undefined && error !== undefined ? (
          <div className="flex items-center gap-2">
            <FormError text={translateErrorMessage(error)} />
            <Button
              size="sm"
              variant="secondary"
              onPress={() => refreshHostSettings(connectionKey, generation)}
            >
              {t('Try again')}
            </Button>
          </div>
        ) : scope.status === 'ready' ? (
          <p role="status" className="text-sm text-muted">
            {t("This machine's version of Quorvane doesn't support plugins yet. Update it there.")}
          </p>
        ) : (
          <HostSettingsStatus scope={scope} />
        )}
      </SettingsPage>
    )
  // The generation is part of the key, so new settings after a reconnect mount a fresh page. That
  // discards its state and fetches the plugins and catalogs again.
  return (
    <PairedPluginsPage
      key={`${connectionKey}:${generation}`}
      connectionKey={connectionKey}
      hostPlatform={hostPlatform}
      installedPlugins={installedPlugins}
      disabledBuiltInMcpServers={disabledBuiltInMcpServers ?? {}}
    />
  )
}

/**
 * Required, because the gate has already dealt with missing settings and the page needs no check
 * of its own.
 */
type PageProps = Props & Required<Pick<PluginHost, 'installedPlugins' | 'disabledBuiltInMcpServers'>>

function PairedPluginsPage(props: PageProps) {
  // A host that doesn't report its platform is treated as Linux.
  const { connectionKey, hostPlatform = 'linux', installedPlugins, disabledBuiltInMcpServers } = props
  const location = useFocusedProjectLocation(connectionKey)
  const projectFsPath = location && locationHostPath(location)
  const list = usePairedPlugins(connectionKey, location && hostProjectLocation(location))

  // Memoized so that the provider gets a new host object only when the connection, the project or
  // one of the two settings changes.
  const host = useMemo((): PluginHost => {
    // The change is applied to the settings that updateHostSettings passes in, not to the
    // installedPlugins of this render, which may be older.
    const write = (change: (installed: InstalledPlugins) => InstalledPlugins) =>
      updateHostSettings(connectionKey, ({ installedPlugins: before }) => {
        // Compares by identity, so a change that returns the same object produces no update. If
        // the host has no installedPlugins, before and after are both undefined and nothing is
        // written either.
        const after = before && change(before)
        return after === before ? undefined : { installedPlugins: after }
      })
    // isRemote also keeps the detail view from offering "Try it", which would start a thread from
    // this device's own settings.
    return {
      isRemote: true,
      canStartOauth: false,
      projectFsPath,
      installedPlugins,
      disabledBuiltInMcpServers,
      pluginCatalog: (action) => callHostByKey(connectionKey, 'pluginCatalog', action),
      pluginAccounts: (action) => callHostByKey(connectionKey, 'pluginAccounts', action),
      waitMcpServerOauth: (flowId) => callHostByKey(connectionKey, 'waitMcpServerOauth', { flowId }),
      installPlugin: (plugin) => write((installed) => withPluginInstalled(installed, plugin)),
      // Installs and enables in a single write, so that a plugin not yet installed can be turned
      // on directly and no state in between is stored.
      enablePlugin: (plugin) =>
        write((installed) => withPluginEnabled(withPluginInstalled(installed, plugin), plugin, true)),
      uninstallPlugin: ({ name }) => write((installed) => withoutPlugin(installed, name)),
      renamePlugin: (former, plugin) => write((installed) => withPluginRenamed(installed, former, plugin)),
      setPluginEnabled: (plugin, enabled) =>
        write((installed) => withPluginEnabled(installed, plugin, enabled)),
      setPluginSkillEnabled: (plugin, folder, enabled) =>
        write((installed) => withPluginSkillEnabled(installed, plugin, folder, enabled)),
      setPluginMcpServerEnabled: (plugin, name, enabled) =>
        write((installed) => withPluginMcpServerEnabled(installed, plugin, name, enabled)),
    }
  }, [connectionKey, projectFsPath, installedPlugins, disabledBuiltInMcpServers])

  // The location can be undefined, because the hook uses it only in its default ops, which the
  // given ones replace. Passing connectionKey as the host key makes the hook load again for
  // another host.
  const catalog = usePluginMarketplace(
    undefined,
    {
      ...host,
      // Searches this host's list instead of the local plugin store. Only plugins with the source
      // 'user' count, as in the hook's default.
      findPlugin: (name) => list.plugins.find((plugin) => plugin.source === 'user' && plugin.name === name),
      reloadPlugins: list.reload,
    },
    connectionKey,
  )
  // Read so that a language change renders the page again and localizes the plugins anew, although
  // the list itself is the same.
  const locale = useActiveLocale()
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the texts depend on the language
  const localized = useMemo(() => list.plugins.map(localizePlugin), [list.plugins, locale])
  return (
    <PluginHostProvider host={host}>
      <PluginsPage
        plugins={localized}
        hostPlatform={hostPlatform}
        catalog={catalog}
        loading={list.isLoading}
        loadError={list.hasFailed}
        onRetry={() => void list.reload()}
      />
    </PluginHostProvider>
  )
}

/**
 * A shared constant, because a new empty array on each render would defeat the memo of the
 * localized plugins until the first list arrives.
 */
const NO_PLUGINS: readonly PluginEntry[] = []

/**
 * Asks the host to rescan its plugins, with those of the focused project if there is one. The load
 * key names both things on which the answer depends, the connection and the project scope.
 */
function usePairedPlugins(
  connectionKey: string,
  projectLocation: ReturnType<typeof hostProjectLocation> | undefined,
) {
  // Leaves the property out when no project is focused, instead of sending it as undefined.
  const payload = projectLocation ? { projectLocation } : {}
  const { value, error, isLoading, reload } = useLoaded(
    [connectionKey, pluginScopeKey(projectLocation)],
    async () => (await callHostByKey(connectionKey, 'refreshPlugins', payload)).plugins,
    { keepsFormer: true },
  )
  // Callers get an array even before the first answer or after a failure, so they must look at
  // isLoading and hasFailed to tell those cases from a host without plugins.
  return { plugins: value ?? NO_PLUGINS, isLoading, hasFailed: error !== undefined, reload }
}
