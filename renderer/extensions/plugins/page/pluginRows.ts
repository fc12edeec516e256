/*
 * Builds the rows of the plugin list from three sources: the plugins that the host has loaded, the
 * entries of its catalogs, and installations that neither of these covers. Each source goes
 * through the same catalog filter, installed filter and text search. An installation ties a loaded
 * plugin to its catalog entry, which keeps one package from appearing twice. Every row also gets
 * the key of the group in which groupPluginRows will place it.
 */
import type {
  PluginCatalog,
  PluginCatalogResult,
  PluginInstallation,
} from '../../../contracts/records/extensions/plugin.ts'
import { type InstalledPlugins, resolvePluginState } from '../../../contracts/settings/installedPlugins.ts'
import { t } from '../../../frame/text/t.ts'
import type { LocalizedPlugin } from '../localizePlugin.ts'
import { type MarketplaceTarget, pluginCatalogEntryKey } from '../marketplace/usePluginMarketplace.ts'
import { type PluginGroupKey, pluginCategoryOf } from '../pluginCategories.ts'

export type PluginRow = {
  kind: 'loaded'
  key: string
  group: PluginGroupKey
  plugin: LocalizedPlugin
  /**
   * Undefined if no installation record names a catalog. The view then describes the plugin's own
   * source instead.
   */
  sourceName: string | undefined
  isInstalled: boolean
}

/**
 * A package known only from a catalog or an installation record. It has a target to open but no
 * loaded plugin.
 */
export type CatalogEntryRow = {
  kind: 'catalog'
  key: string
  group: PluginGroupKey
  target: MarketplaceTarget
  name: string
  description: string
  sourceName: string
  isInstalled: boolean
}

/**
 * Stands in the place of a catalog id, both in the filter and among the options of the select.
 */
export const ALL_CATALOGS = 'all'

type Input = {
  plugins: readonly LocalizedPlugin[]
  installed: InstalledPlugins
  result: PluginCatalogResult
  /** The id of the catalog whose plugins are shown, or `ALL_CATALOGS`. */
  filter: string
  installedOnly: boolean
  query: string
}

/** Returns the record of a catalog plugin's installation. Only plugins in the user's own folder have one. */
export function findInstallation(
  { plugin }: LocalizedPlugin,
  { installations }: PluginCatalogResult,
): PluginInstallation | undefined {
  // The source is checked because a project or built-in plugin can have the same name as an
  // installed package, and would otherwise be taken for it.
  return plugin.source === 'user'
    ? installations.find(({ pluginName }) => pluginName === plugin.name)
    : undefined
}

/** Returns the host's plugins, followed by the packages from its catalogs that aren't among them. */
export function listPluginRows(input: Input): (PluginRow | CatalogEntryRow)[] {
  const { plugins, installed, result, filter, installedOnly } = input
  const { catalogs, installations } = result
  // An empty query needs no special case, because every string includes the empty string.
  const query = input.query.trim().toLowerCase()
  // Searches the texts as one string, so a query can span two of them: "notes write" finds the
  // name "Notes" followed by a description that begins with "Write".
  const matches = (...texts: (string | undefined)[]) =>
    texts.filter(Boolean).join(' ').toLowerCase().includes(query)
  // A plugin without an installation record has no catalog id, so it is shown only while all
  // catalogs are.
  const isShown = (catalogId: string | undefined, isInstalled: boolean) =>
    (filter === ALL_CATALOGS || filter === catalogId) && (!installedOnly || isInstalled)
  // Looks at the unfiltered plugins on purpose. A plugin that the search hides still counts as
  // listed, so its catalog entry doesn't appear in its place.
  const isListed = (name: string) =>
    plugins.some(({ plugin }) => plugin.source === 'user' && plugin.name === name)

  const loaded = plugins.flatMap((each): PluginRow[] => {
    const { plugin, name, description, category, skills, mcpServers } = each
    const installation = findInstallation(each, result)
    // Either sign is enough: an installation record from a catalog, or a saved state, which also
    // covers plugins that came from no catalog.
    const isInstalled = installation !== undefined || resolvePluginState(plugin, installed) !== undefined
    const isFound = matches(
      name,
      description,
      category,
      ...(plugin.manifest.keywords ?? []),
      ...skills.map((skill) => skill.name),
      ...mcpServers.map((server) => server.name),
      installation?.catalogName,
    )
    if (!isFound || !isShown(installation?.catalogId, isInstalled)) return []
    return [
      {
        kind: 'loaded',
        key: `plugin:${plugin.name}`,
        group: groupOf(each, installation, catalogs),
        plugin: each,
        sourceName: installation?.catalogName,
        isInstalled,
      },
    ]
  })

  // An entry that is installed but whose plugin isn't loaded keeps its row here, marked as
  // installed.
  const offered = catalogs.flatMap((catalog) =>
    catalog.entries.flatMap((entry): CatalogEntryRow[] => {
      const target = { catalogId: catalog.id, entryName: entry.name }
      // Both parts must match, because the same entry name can occur in another catalog.
      const installation = installations.find(
        ({ catalogId, entryName }) => catalogId === catalog.id && entryName === entry.name,
      )
      // Skip this entry of the catalog, because the installed plugin already has its own row.
      if (installation && isListed(installation.pluginName)) return []
      if (!isShown(catalog.id, installation !== undefined)) return []
      if (!matches(entry.name, entry.description, entry.category, catalog.name)) return []
      return [
        {
          kind: 'catalog',
          key: pluginCatalogEntryKey(target),
          group: entryGroup(catalog, entry.category),
          target,
          name: entry.name,
          description: entry.description,
          sourceName: catalog.name,
          isInstalled: installation !== undefined,
        },
      ]
    }),
  )

  // Covers installed packages whose plugin isn't loaded and whose entry is gone, or whose whole
  // catalog is. Without these rows the user couldn't reach such a package from the list.
  const orphans = installations.flatMap((installation): CatalogEntryRow[] => {
    const { pluginName, catalogId, catalogName, entryName } = installation
    const catalog = catalogs.find(({ id }) => id === catalogId)
    if (isListed(pluginName) || catalog?.entries.some(({ name }) => name === entryName)) return []
    // Everything here is installed, hence the fixed true. The filter uses the recorded catalog id,
    // so the row still obeys it when the catalog itself is missing.
    if (!isShown(catalogId, true) || !matches(pluginName, catalogName)) return []
    const target = { catalogId, entryName }
    return [
      {
        kind: 'catalog',
        key: pluginCatalogEntryKey(target),
        group: 'category:other',
        target,
        name: pluginName,
        description: t('Its source no longer lists it.'),
        sourceName: catalogName,
        isInstalled: true,
      },
    ]
  })
  return [...loaded, ...offered, ...orphans]
}

/**
 * Whether a catalog uses none of the known categories. Its entries stay together then, under the catalog's
 * name.
 */
const isSourceOnly = ({ entries }: PluginCatalog) =>
  entries.length > 0 && entries.every(({ category }) => !pluginCategoryOf(category))

/**
 * If a catalog has entries in "Security" and "Games", the first goes to "category:security" and
 * the second to "category:other". If it has only "Games", its entries go to the group "source:"
 * plus its id.
 */
const entryGroup = (catalog: PluginCatalog, category: string | undefined): PluginGroupKey =>
  isSourceOnly(catalog) ? `source:${catalog.id}` : `category:${pluginCategoryOf(category) ?? 'other'}`

/**
 * Prefers the category in the catalog entry, then a group for the catalog if it uses no known
 * category, then the category in the plugin's own manifest data. This way a plugin stays in the
 * group of its catalog entry after it is installed.
 */
function groupOf(
  { plugin }: LocalizedPlugin,
  installation: PluginInstallation | undefined,
  catalogs: readonly PluginCatalog[],
): PluginGroupKey {
  const catalog = catalogs.find(({ id }) => id === installation?.catalogId)
  const entry = catalog?.entries.find(({ name }) => name === installation?.entryName)
  const category = pluginCategoryOf(entry?.category)
  if (category) return `category:${category}`
  if (catalog && isSourceOnly(catalog)) return `source:${catalog.id}`
  return `category:${pluginCategoryOf(plugin.quorvane.category) ?? 'other'}`
}
