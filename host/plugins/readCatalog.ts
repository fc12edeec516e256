/*
 * Turns a catalog's `catalog.json` into the name and entries that the host lists. A fault in the
 * file as a whole throws a `HostError`, while an entry whose package can't be found stays in the
 * list and is marked as unavailable.
 */
import { basename, join } from 'node:path'
import * as z from 'zod'
import {
  type PluginCatalog,
  type PluginCatalogSource,
  PluginPackageSourceSchema,
} from '../../renderer/contracts/records/extensions/plugin.ts'
import { HostError } from '../http/hostError.ts'
import { isFolder, isWithin, PLUGIN_NAME, readJson } from './readPlugin.ts'

/**
 * The file `catalog.json`, which lists a catalog's plugins. Each plugin is a folder of the catalog, by
 * default `plugins/<name>`, or has its own repository.
 */
const CatalogFileSchema = z.looseObject({
  name: z.string().trim().min(1).optional(),
  plugins: z.array(
    z.looseObject({
      name: z.string().regex(PLUGIN_NAME),
      description: z.string().default(''),
      category: z.string().optional(),
      version: z.string().optional(),
      source: z
        .union([z.string().transform((path) => ({ type: 'path', path })), z.looseObject({})])
        .optional(),
    }),
  ),
})

export function readCatalog(
  folder: string,
  source: PluginCatalogSource,
): Pick<PluginCatalog, 'name' | 'entries'> {
  const file = readJson(folder, 'catalog.json')
  if ('missing' in file)
    throw new HostError(422, 'no_catalog', "There is no catalog.json, so this isn't a plugin catalog.")
  if ('fault' in file) throw new HostError(422, 'catalog_unreadable', file.fault)
  const { data, error } = CatalogFileSchema.safeParse(file.value)
  if (!data)
    throw new HostError(422, 'catalog_invalid', `catalog.json has a fault:\n${z.prettifyError(error)}`)
  const address = source.type === 'git' ? source.url : source.path
  const names = new Set<string>()
  // Without a name, the last part of the address is used: `kitchen/tools.git` gives `tools`.
  return {
    name: data.name ?? basename(address).replace(/\.git$/, ''),
    entries: data.plugins.flatMap(({ name, description, category, version, source: place }) => {
      // If a name occurs twice, the first entry wins, so an entry's name identifies it within the
      // catalog.
      if (names.has(name)) return []
      names.add(name)
      // A source that doesn't fit the schema becomes undefined. The entry then has no source and
      // is marked `package-missing`.
      const packageSource = PluginPackageSourceSchema.safeParse(
        place ?? { type: 'path', path: `plugins/${name}` },
      ).data
      return {
        name,
        description,
        ...(category && { category }),
        ...(version && { version }),
        ...(packageSource && { source: packageSource }),
        unavailable: isThere(folder, packageSource) ? [] : ['package-missing'],
      }
    }),
  }
}

/**
 * For a package with its own repository, this only tells that the source is valid. The repository
 * isn't contacted.
 */
function isThere(folder: string, source: z.infer<typeof PluginPackageSourceSchema> | undefined): boolean {
  if (source?.type !== 'path') return source !== undefined
  const path = join(folder, source.path)
  // `isFolder` must come first, because `isWithin` throws for a path that doesn't exist.
  return isFolder(path) && isWithin(folder, path)
}
