import { createContext, type ReactNode, useContext } from 'react'
import type { ProcedurePayload, ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import type {
  PluginCatalogAction,
  PluginCatalogResult,
  PluginEntry,
} from '../../../contracts/records/extensions/plugin.ts'
import type { InstalledPlugins } from '../../../contracts/settings/installedPlugins.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { callHost, readBridge } from '../../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'

type Accounts = 'pluginAccounts'
type Waiting = 'waitMcpServerOauth'

/** The host whose plugins a page shows. Offers the same functions for this machine and for paired ones. */
export type PluginHost = {
  /** Whether this is a paired host. */
  isRemote: boolean
  /**
   * Whether the user can sign in to the plugins' servers here. This requires a browser on the same machine as
   * the host.
   */
  canStartOauth: boolean
  openPluginsFolder?: (() => Promise<unknown>) | undefined
  /** The folder of the focused project on a paired host. */
  projectFsPath?: string | undefined
  /** The plugins that are installed on a paired host. Those of this machine are in the settings store. */
  installedPlugins?: InstalledPlugins
  disabledBuiltInMcpServers?: Readonly<Record<string, boolean>>
  pluginCatalog: (action: PluginCatalogAction) => Promise<PluginCatalogResult>
  pluginAccounts: (action: ProcedurePayload<Accounts>) => Promise<ProcedureResult<Accounts>>
  waitMcpServerOauth: (flowId: string) => Promise<ProcedureResult<Waiting>>
  installPlugin: (plugin: PluginEntry) => Promise<void>
  enablePlugin: (plugin: PluginEntry) => Promise<void>
  uninstallPlugin: (plugin: PluginEntry) => Promise<void>
  /** Call this if an update has changed the plugin's name. */
  renamePlugin: (former: string, plugin: PluginEntry) => Promise<void>
  setPluginEnabled: (plugin: PluginEntry, enabled: boolean) => Promise<void>
  setPluginSkillEnabled: (plugin: PluginEntry, folder: string, enabled: boolean) => Promise<void>
  setPluginMcpServerEnabled: (plugin: PluginEntry, name: string, enabled: boolean) => Promise<void>
}

const settings = () => useSharedSettingsStore.getState()

/** Returns this window's own host, whose settings are in the settings store. */
function ownPluginHost(): PluginHost {
  const isServed = isRemoteHttpWebsocketTransport()
  return {
    isRemote: false,
    canStartOauth: !isServed,
    ...(!isServed &&
      readBridge()?.openPluginsFolder && { openPluginsFolder: () => callHost('openPluginsFolder') }),
    pluginCatalog: (action) => callHost('pluginCatalog', action),
    pluginAccounts: (action) => callHost('pluginAccounts', action),
    waitMcpServerOauth: (flowId) => callHost('waitMcpServerOauth', { flowId }),
    installPlugin: (plugin) => settings().installPlugin(plugin),
    async enablePlugin(plugin) {
      await settings().installPlugin(plugin)
      settings().setPluginEnabled(plugin, true)
    },
    uninstallPlugin: async (plugin) => settings().uninstallPlugin(plugin),
    renamePlugin: async (former, plugin) => settings().renamePlugin(former, plugin),
    setPluginEnabled: async (plugin, enabled) => settings().setPluginEnabled(plugin, enabled),
    setPluginSkillEnabled: async (plugin, folder, enabled) =>
      settings().setPluginSkillEnabled(plugin, folder, enabled),
    setPluginMcpServerEnabled: async (plugin, name, enabled) =>
      settings().setPluginMcpServerEnabled(plugin, name, enabled),
  }
}

const PluginHostContext = createContext<PluginHost | undefined>(undefined)
let own: PluginHost | undefined
const readOwnHost = () => (own ??= ownPluginHost())

export function PluginHostProvider({ host, children }: { host: PluginHost; children: ReactNode }) {
  return <PluginHostContext value={host}>{children}</PluginHostContext>
}

export function usePluginHost(): PluginHost {
  const given = useContext(PluginHostContext)
  return given ?? readOwnHost()
}

export function useInstalledPlugins(): InstalledPlugins {
  const given = useContext(PluginHostContext)?.installedPlugins
  const stored = useSharedSettingsStore((state) => (given ? undefined : state.installedPlugins))
  return given ?? stored ?? {}
}

export function useDisabledBuiltInMcpServers(): Readonly<Record<string, boolean | undefined>> {
  const given = useContext(PluginHostContext)?.disabledBuiltInMcpServers
  const stored = useSharedSettingsStore((state) => (given ? undefined : state.disabledBuiltInMcpServers))
  return given ?? stored ?? {}
}
