/*
 * Offers the host's procedures for listing plugins, managing their accounts and working with
 * catalogs. Catalog actions go to one `PluginCatalogs`, except requests for artwork, which are
 * answered here from a catalog's icon or a plugin's folder.
 */
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { withFolderChecks, requireKnownFolder } from '../files/knownFolders.ts'
import { requireReachableFolder } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { createPluginAccounts } from './pluginAccounts.ts'
import { PluginCatalogs, readIcon } from './pluginCatalogs.ts'
import { scanPlugins, userPluginsFolder } from './scanPlugins.ts'

export function createPluginsModule(host: HostContext): HostModule {
  const { dataDir } = host
  // The catalogs and the accounts procedure must share this object, so that both work with the
  // same accounts.
  const accounts = createPluginAccounts(host)
  const catalogs = new PluginCatalogs(host, accounts)
  const list = ({ projectLocation }: { projectLocation?: ProjectLocation | undefined }) => ({
    plugins: scanPlugins(dataDir, projectLocation && locationHostPath(projectLocation)),
    userPluginsDir: userPluginsFolder(dataDir),
  })
  return {
    procedures: [
      // Refreshing is the same as listing, because the host reads the plugins' folders each time.
      ...withFolderChecks(host, [procedure('listPlugins', list), procedure('refreshPlugins', list)]),
      procedure('pluginAccounts', (action) => accounts.run(action)),
      procedure('pluginCatalog', async (action, { session }) => {
        if (action.action !== 'artwork') return catalogs.run(action)
        const { target } = action
        if (target.type === 'catalog') return withArtwork(await catalogs.catalogIcon(target))
        // This procedure isn't wrapped in `withFolderChecks`, so the checks are made here, before
        // `scanPlugins` reads the project. Without a project, only the user's plugins are
        // searched.
        if (target.projectFsPath) {
          await requireKnownFolder(host, session, target.projectFsPath)
          await requireReachableFolder(target.projectFsPath)
        }
        const plugin = scanPlugins(dataDir, target.projectFsPath).find(
          ({ name }) => name === target.pluginName,
        )
        // An unknown plugin gives an empty artwork, not an error.
        return withArtwork(plugin && (await readIcon(plugin.root)))
      }),
    ],
  }
}

const withArtwork = (dataUrl: string | undefined) => ({
  catalogs: [],
  installations: [],
  artwork: dataUrl ? { dataUrl } : {},
})
