/*
 * Finds plugins by reading the folders of the user and of a project each time, without caching.
 * Within one folder and between the two, the first plugin with a name wins, so names in the result
 * are unique.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { PluginEntry } from '../../renderer/contracts/records/extensions/plugin.ts'
import { isWithin, readPlugin } from './readPlugin.ts'

export const userPluginsFolder = (dataDir: string) => join(dataDir, 'plugins')

/** Returns the plugins of the user and of a project. A project's plugin can't replace one of the user's. */
export function scanPlugins(dataDir: string, project: string | undefined): PluginEntry[] {
  const own = readFolder(userPluginsFolder(dataDir), 'user')
  const folder = project && join(project, '.quorvane', 'plugins')
  // The project's folder is skipped if a link leads it out of the project.
  const brought = folder && canRead(project, folder) ? readFolder(folder, 'project') : []
  return [...own, ...brought.filter((plugin) => !own.some(({ name }) => name === plugin.name))]
}

function readFolder(path: string, source: string): PluginEntry[] {
  const plugins = new Map<string, PluginEntry>()
  for (const entry of readEntries(path)) {
    // Names with a leading dot include the `.install-` copies of unfinished installations, which
    // must not appear as plugins.
    if (!entry.isDirectory() || entry.name.startsWith('.')) continue
    const plugin = readPlugin(join(path, entry.name), entry.name, source)
    // Manifests choose the names, so two folders can claim the same one.
    if (!plugins.has(plugin.name)) plugins.set(plugin.name, plugin)
  }
  return [...plugins.values()]
}

function readEntries(path: string) {
  try {
    return readdirSync(path, { withFileTypes: true })
  } catch {
    // There are no plugins yet.
    return []
  }
}

/**
 * A missing folder makes `isWithin` throw, and counts as unreadable.
 */
function canRead(project: string, folder: string): boolean {
  try {
    return isWithin(project, folder)
  } catch {
    return false
  }
}
