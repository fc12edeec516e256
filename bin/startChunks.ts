import { fileURLToPath } from 'node:url'
import { normalizePath, type Rolldown } from 'vite'

/**
 * The modules that start the client, in the order in which a window loads them. For each, the build creates a
 * file with the code that it needs, except for code that is in an earlier file.
 */
const STEPS = {
  entry: 'boot/entry.ts',
  runtime: 'remote/browserClient/hostApi.ts',
  // In a desktop window, this module gives the stores their access to the host, which they use as soon as
  // they load. So it must not import any store.
  desktop: 'runtime/startup.ts',
  stores: 'boot/start.tsx',
  window: 'shell/windows/MainWindowApp.tsx',
  providers: 'composer/providerModules.ts',
  drag: 'shell/drag/PaneDragDrop.tsx',
  usage: 'usage/rail/SidebarUsageRail.tsx',
  draft: 'shell/panes/DraftViewHost.tsx',
  thread: 'thread-pane/pane/ThreadPaneContainer.tsx',
}

/**
 * Creates one file for each module in STEPS, with the code that this module imports. By default, the bundler
 * would split the code that later screens also use into about a hundred files, which take longer to fetch
 * than to run.
 *
 * The module itself isn't in this file. Otherwise, its side effects would happen whenever another module of
 * the file is imported.
 */
export function startChunks(): Rolldown.CodeSplittingGroup[] {
  return Object.entries(STEPS).map(([name, path]) => {
    const step = normalizePath(fileURLToPath(new URL(`../renderer/${path}`, import.meta.url)))
    return {
      debugName: name,
      test: /[\\/]renderer[\\/]/,
      name: (id, graph) => (graph.getModuleInfo(id)?.importers.includes(step) ? name : null),
    }
  })
}
