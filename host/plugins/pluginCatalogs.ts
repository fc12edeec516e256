import { readForeignFile } from '../files/readForeignFile.ts'
import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  PluginCatalog,
  PluginCatalogAction,
  PluginCatalogEntry,
  PluginCatalogResult,
  PluginCatalogSource,
  PluginInspection,
  PluginInstallation,
} from '../../renderer/contracts/records/extensions/plugin.ts'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { isFullPath, requireFolder } from '../files/hostPath.ts'
import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import { withoutKey } from '../../renderer/contracts/settings/collections.ts'
import {
  type InstalledPlugins,
  withoutPlugin,
  withPluginInstalled,
  withPluginRenamed,
} from '../../renderer/contracts/settings/installedPlugins.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { createKeyedQueue } from '../keyedQueue.ts'
import { replaceFolder } from '../replaceFolder.ts'
import { saveSettings } from '../settings/saveSettings.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { fetchSource } from './fetchSource.ts'
import { digestPackage } from './packageFiles.ts'
import type { PluginAccounts } from './pluginAccounts.ts'
import { readCatalog } from './readCatalog.ts'
import { isFolder, isWithin, PLUGIN_NAME, readPlugin } from './readPlugin.ts'
import { userPluginsFolder } from './scanPlugins.ts'

type Host = Pick<HostContext, 'store' | 'dataDir' | 'secrets' | 'settings' | 'signals' | 'events'>
type EntryAction = Extract<PluginCatalogAction, { entryName: string }>
type Target = Pick<EntryAction, 'catalogId' | 'entryName'>
type Package = {
  folder: string
  revision: string
  catalog: PluginCatalog
  entry: PluginCatalogEntry
  release(): Promise<void>
}

/** The scope in which the secret store keeps the addresses of catalogs that contain a password. */
const ADDRESSES = 'plugin-catalogs'
const MAX_ICON_BYTES = 1024 * 1024
const PNG_HEAD = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')

/** The sources of plugins, and what was installed from them. Nothing in a package is ever run here. */
export class PluginCatalogs {
  readonly #host: Host
  readonly #accounts: Pick<PluginAccounts, 'forget' | 'rename'>
  readonly #queue = createKeyedQueue()

  constructor(host: Host, accounts: Pick<PluginAccounts, 'forget' | 'rename'>) {
    this.#host = host
    this.#accounts = accounts
    ignoreFailure(this.#queue('catalogs', () => this.#clearCopies()))
  }

  /** Removes temporary copies that a killed host has left. */
  async #clearCopies(): Promise<void> {
    for (const folder of [userPluginsFolder(this.#host.dataDir), this.#cloneOf('')]) {
      const names = await readdir(folder).catch(() => [])
      const copies = names.filter((name) =>
        /^(\.install|package)-[\da-f-]{36}$|^[\da-f-]{36}\.new$/.test(name),
      )
      for (const name of copies) await rm(join(folder, name), { recursive: true, force: true })
    }
  }

  async run(action: Exclude<PluginCatalogAction, { action: 'artwork' }>): Promise<PluginCatalogResult> {
    // Changes to the catalogs run one after another, because each needs the result of the last. A request for
    // the list doesn't wait for them, since they may download files.
    const inspection =
      action.action === 'list' ? undefined : await this.#queue('catalogs', () => this.#perform(action))
    return {
      catalogs: this.#catalogs(),
      installations: this.#installations(),
      ...(inspection && { inspection }),
    }
  }

  async #perform(
    action: Exclude<PluginCatalogAction, { action: 'artwork' | 'list' }>,
  ): Promise<PluginInspection | void> {
    switch (action.action) {
      case 'add':
        return this.#add(action.source)
      case 'refresh':
        return this.#refresh(this.#require(action.catalogId))
      case 'remove-source': {
        const { id } = this.#require(action.catalogId)
        this.#saveCatalogs(this.#catalogs().filter((catalog) => catalog.id !== id))
        this.#keepAddress(id, undefined)
        return rm(this.#cloneOf(id), { recursive: true, force: true })
      }
      case 'inspect':
        return this.#withPackage(action, inspect)
      case 'install':
      case 'update':
        return this.#withPackage(action, (found) => this.#install(found, action.reviewDigest))
      case 'remove-package':
        return this.#remove(action.pluginName)
      default:
        return action satisfies never
    }
  }

  /** Adds a catalog of plugins. Throws if its repository or folder can't be read. */
  async #add(wanted: PluginCatalogSource): Promise<void> {
    const source =
      wanted.type === 'local'
        ? { type: wanted.type, path: requireSourceFolder(wanted.path) }
        : { ...wanted, url: withoutPassword(wanted.url) }
    const signedInUrl =
      wanted.type === 'git' && source.type === 'git' && source.url !== wanted.url && wanted.url
    const isSameSource = (other: PluginCatalogSource | undefined) =>
      JSON.stringify(other) === JSON.stringify(source)
    const known = this.#catalogs().find((each) => isSameSource(each.source))
    // The user may add a catalog again to change its password. Otherwise, adding it twice is an error.
    if (known && !signedInUrl)
      throw new HostError(409, 'catalog_exists', 'This source is already in the list.')
    // If the user has removed this catalog and adds it again, reuse its old id, so that plugins that were
    // installed from it can be updated.
    const former = this.#installations().find(({ catalogSource }) => isSameSource(catalogSource))?.catalogId
    const catalog = known ?? { id: former ?? randomUUID(), name: '', source, refreshedAt: 0, entries: [] }
    await this.#refresh(catalog, signedInUrl || undefined)
    if (signedInUrl) this.#keepAddress(catalog.id, signedInUrl)
  }

  async #refresh(
    catalog: PluginCatalog,
    signedInUrl = this.#host.secrets.read(ADDRESSES)[catalog.id],
  ): Promise<void> {
    const { id, source } = catalog
    const clone = this.#cloneOf(id)
    const draft = `${clone}.new`
    let read
    if (source.type === 'git') {
      await rm(draft, { recursive: true, force: true })
      await fetchSource(draft, source.url, source.ref, signedInUrl)
      try {
        read = readCatalog(draft, source)
      } catch (error) {
        await rm(draft, { recursive: true, force: true })
        throw error
      }
      await rm(clone, { recursive: true, force: true })
      await rename(draft, clone)
    } else read = readCatalog(source.path, source)
    const refreshed = { ...catalog, ...read, refreshedAt: Date.now() }
    const known = this.#catalogs()
    const isKnown = known.some((other) => other.id === id)
    this.#saveCatalogs(
      isKnown ? known.map((other) => (other.id === id ? refreshed : other)) : [...known, refreshed],
    )
  }

  async #withPackage<Result>(
    { catalogId, entryName }: Target,
    work: (found: Package) => Promise<Result>,
  ): Promise<Result> {
    const catalog = this.#require(catalogId)
    const entry = catalog.entries.find(({ name }) => name === entryName)
    if (!entry?.source || entry.unavailable.length > 0)
      throw notFound(`${catalog.name} has no package called "${entryName}".`)
    const found = await this.#openPackage(catalog, entry, entry.source)
    try {
      return await work(found)
    } finally {
      await found.release()
    }
  }

  async #openPackage(
    catalog: PluginCatalog,
    entry: PluginCatalogEntry,
    source: NonNullable<PluginCatalogEntry['source']>,
  ): Promise<Package> {
    const known = { catalog, entry }
    if (source.type === 'path') {
      const root = this.#folderOf(catalog)
      const revision = entry.version ?? new Date(catalog.refreshedAt).toISOString().slice(0, 10)
      return {
        ...known,
        folder: packageFolder(root, source.path),
        revision,
        release: () => Promise.resolve(),
      }
    }
    const clone = join(this.#host.dataDir, 'plugin-catalogs', `package-${randomUUID()}`)
    const commit = await fetchSource(clone, source.url, source.sha ?? source.ref)
    const release = () => rm(clone, { recursive: true, force: true })
    try {
      return {
        ...known,
        folder: packageFolder(clone, source.path),
        revision: entry.version ?? commit.slice(0, 12),
        release,
      }
    } catch (error) {
      await release()
      throw error
    }
  }

  async #install(found: Package, reviewDigest: string): Promise<PluginInspection> {
    const { folder, revision, catalog, entry } = found
    const plugins = userPluginsFolder(this.#host.dataDir)
    const draft = join(plugins, `.install-${randomUUID()}`)
    try {
      await mkdir(draft, { recursive: true })
      const digest = await digestPackage(folder, draft)
      if (digest !== reviewDigest)
        throw new HostError(
          409,
          'package_changed',
          'The package has changed since you reviewed it. Review it again.',
        )
      const { name } = readPlugin(draft, entry.name, 'user')
      if (!PLUGIN_NAME.test(name))
        throw new HostError(422, 'plugin_invalid', 'The plugin has no usable name.')
      const earlier = this.#installations().find(
        ({ catalogId, entryName }) => catalogId === catalog.id && entryName === entry.name,
      )
      const target = join(plugins, name)
      if (isFolder(target) && earlier?.pluginName !== name)
        throw new HostError(409, 'plugin_exists', `There is already another plugin called "${name}".`)
      await replaceFolder(earlier ? [join(plugins, earlier.pluginName)] : [], draft, target)
      if (earlier && earlier.pluginName !== name) this.#accounts.rename(earlier.pluginName, name)
      const installation: PluginInstallation = {
        pluginName: name,
        catalogId: catalog.id,
        catalogName: catalog.name,
        entryName: entry.name,
        revision,
        digest,
        ...(entry.source && { packageSource: entry.source }),
        catalogSource: catalog.source,
      }
      this.#saveInstallations([
        ...this.#installations().filter((other) => other !== earlier && !isSame(other, installation)),
        installation,
      ])
      const plugin = readPlugin(target, name, 'user')
      this.#switchPlugins((installed) =>
        earlier
          ? withPluginRenamed(installed, earlier.pluginName, plugin)
          : withPluginInstalled(installed, plugin),
      )
      return { plugin, revision, digest }
    } finally {
      await rm(draft, { recursive: true, force: true })
    }
  }

  async #remove(pluginName: string): Promise<void> {
    const installation = this.#installations().find((each) => each.pluginName === pluginName)
    if (!installation) throw notFound(`The package "${pluginName}" isn't installed.`)
    this.#accounts.forget(pluginName)
    await rm(join(userPluginsFolder(this.#host.dataDir), installation.pluginName), {
      recursive: true,
      force: true,
    })
    this.#saveInstallations(this.#installations().filter((each) => each.pluginName !== pluginName))
    this.#switchPlugins((installed) => withoutPlugin(installed, pluginName))
  }

  /**
   * Changes the setting that lists the installed plugins. The window in which the user made the change also
   * saves this setting, but the user may have closed the window before that.
   */
  #switchPlugins(change: (installed: InstalledPlugins) => InstalledPlugins): void {
    const settings = this.#host.settings.read()
    const installedPlugins = change(settings.installedPlugins)
    if (installedPlugins !== settings.installedPlugins)
      saveSettings(this.#host, { ...settings, installedPlugins })
  }

  /**
   * Returns a plugin's icon. Plugins with their own repository have none here, because only the catalog's
   * files were downloaded.
   */
  async catalogIcon({ catalogId, entryName }: Target): Promise<string | undefined> {
    const catalog = this.#catalogs().find(({ id }) => id === catalogId)
    const source = catalog?.entries.find(({ name }) => name === entryName)?.source
    if (!catalog || source?.type !== 'path') return undefined
    return readIcon(join(this.#folderOf(catalog), source.path))
  }

  /**
   * Saves a catalog's URL, which contains a password, in the secret store, or removes it if `url` is
   * undefined. Clients can read the list of catalogs, so the URL in that list has no password.
   */
  #keepAddress(catalogId: string, url: string | undefined): void {
    const { secrets } = this.#host
    const others = withoutKey(secrets.read(ADDRESSES), catalogId)
    secrets.replace(ADDRESSES, url === undefined ? others : { ...others, [catalogId]: url })
  }

  #require(catalogId: string): PluginCatalog {
    const catalog = this.#catalogs().find(({ id }) => id === catalogId)
    if (catalog) return catalog
    throw notFound('This source is no longer in the list.')
  }

  /**
   * Returns the folder with the downloaded copy of a catalog. Only pass ids from the stored list: an id from
   * a request could contain `..` and lead to any folder.
   */
  #cloneOf(catalogId: string): string {
    return join(this.#host.dataDir, 'plugin-catalogs', catalogId)
  }

  #folderOf({ id, source }: PluginCatalog): string {
    return source.type === 'local' ? source.path : this.#cloneOf(id)
  }

  #catalogs = () => readHostValue<PluginCatalog[]>(this.#host.store, 'plugin-catalogs') ?? []
  #saveCatalogs = (catalogs: PluginCatalog[]) => writeHostValue(this.#host.store, 'plugin-catalogs', catalogs)
  #installations = () => readHostValue<PluginInstallation[]>(this.#host.store, 'plugin-installations') ?? []
  #saveInstallations = (installations: PluginInstallation[]) =>
    writeHostValue(this.#host.store, 'plugin-installations', installations)
}

/**
 * Throws unless the source is the full path of a folder. Clients send everything that isn't an https address
 * as a path.
 */
function requireSourceFolder(typed: string): string {
  if (isFullPath(typed)) return requireFolder(typed)
  throw new HostError(
    422,
    'no_source',
    'Enter an address that begins with https://, or the full path of a folder.',
  )
}

/**
 * Removes the password and the user name, which may be a token. Keeps the name in `ssh://git@…`, because the
 * address doesn't work without it.
 */
function withoutPassword(url: string): string {
  const address = parseUrl(url)
  if (!address?.password && !(address?.username && /^https?:$/.test(address.protocol))) return url
  return url.replace(/^([^/]+:\/\/)[^/]*@/, '$1')
}

const isSame = (a: PluginInstallation, b: PluginInstallation) => a.pluginName === b.pluginName

async function inspect({ folder, revision, entry }: Package): Promise<PluginInspection> {
  const digest = await digestPackage(folder)
  // Use the name from the catalog, not the folder's: the folder may be a temporary clone.
  return { plugin: readPlugin(folder, entry.name, 'user'), revision, digest }
}

function packageFolder(root: string, path: string): string {
  const folder = join(root, path)
  if (isFolder(folder) && isWithin(root, folder)) return folder
  throw notFound('The package is missing from its source.')
}

export async function readIcon(folder: string): Promise<string | undefined> {
  const path = join(folder, 'icon.png')
  try {
    if (!isWithin(folder, path)) return undefined
    const content = await readForeignFile(path, MAX_ICON_BYTES)
    if (!content.subarray(0, PNG_HEAD.length).equals(PNG_HEAD)) return undefined
    return `data:image/png;base64,${content.toString('base64')}`
  } catch {
    // Most plugins have no icon.
    return undefined
  }
}
