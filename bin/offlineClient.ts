/*
 * Hashes a finished client build into a version, writes it into `index.html`, and emits
 * `service-worker.js` with the same version and a list of startup files. That list joins the
 * assets that the page names with the chunks, static imports and styles of the startup modules.
 * The worker comes from a separate Vite build, which receives these values as constants.
 */
import { createHash } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { build, normalizePath, type Plugin, type Rolldown } from 'vite'
import { addWithImports, chunkOf } from './pagePreloads.ts'

/**
 * Modules that load after the page's first files. They must be available offline, too, because the client
 * needs them at the start and while the host can't be reached.
 */
const STARTUP_MODULES = [
  'composer/providerModules.ts',
  'boot/draftRecovery.ts',
  'settings/hosts/servers/RemoteServersSection.tsx',
  'settings/overlay/SettingsOverlay.tsx',
  'shell/panes/DraftViewHost.tsx',
  'thread-pane/pane/ThreadPaneContainer.tsx',
]
const fromRenderer = (path: string) =>
  normalizePath(fileURLToPath(new URL(`../renderer/${path}`, import.meta.url)))

/**
 * Writes the build's version into the client's page, and adds the service worker that stores the client for
 * use without a connection.
 */
export function offlineClient(): Plugin {
  return {
    name: 'quorvane-offline-client',
    apply: 'build',
    enforce: 'post',
    async generateBundle(_options, bundle) {
      const page = bundle['index.html']
      if (page?.type !== 'asset') return
      const html = String(page.source)
      const files = Object.keys(bundle).sort().join('\n')
      // The hash covers the page while it still holds the placeholder, so the version doesn't
      // depend on itself. Sorting the names keeps the bundle's order out of it.
      const version = createHash('sha256').update(files).update(html).digest('hex').slice(0, 16)
      page.source = html.replace('__QUORVANE_BUILD_VERSION__', version)
      this.emitFile({
        type: 'asset',
        fileName: 'service-worker.js',
        source: await buildWorker({
          __QUORVANE_BUILD_VERSION__: version,
          __QUORVANE_STARTUP_ASSET_URLS__: listStartupFiles(html, bundle),
          __QUORVANE_NOTIFICATION_ICON__: 'icons/icon-192.png',
        }),
      })
    },
  }
}

function listStartupFiles(html: string, bundle: Rolldown.OutputBundle): string[] {
  // Turns `"/assets/a.js"` into `assets/a.js`, the form of the bundle's keys.
  const files = new Set([...html.matchAll(/["']\/(assets\/[^"']+)["']/g)].map(([, file = '']) => file))
  for (const path of STARTUP_MODULES) {
    // Start each module with an empty set. `addWithImports` stops at files that it already knows,
    // so with `files` itself, a chunk that the page names would be skipped together with its
    // imports and styles.
    const loaded = new Set<string>()
    addWithImports(loaded, chunkOf(fromRenderer(path), bundle), bundle)
    for (const file of loaded) {
      files.add(file)
      const chunk = bundle[file] as { viteMetadata?: { importedCss?: Set<string> } } | undefined
      for (const style of chunk?.viteMetadata?.importedCss ?? []) files.add(style)
    }
  }
  return [...files]
}

async function buildWorker(facts: Record<string, unknown>): Promise<string> {
  // `write: false` returns the worker in memory, so that `emitFile` can add it to the outer build.
  const built = (await build({
    configFile: false,
    logLevel: 'error',
    define: Object.fromEntries(Object.entries(facts).map(([name, value]) => [name, JSON.stringify(value)])),
    build: {
      write: false,
      target: 'es2023',
      lib: {
        entry: fromRenderer('boot/offline/serviceWorker.ts'),
        formats: ['iife'],
        name: 'quorvaneOfflineClient',
      },
    },
  })) as { output: { code?: string }[] }[]
  return built[0]?.output[0]?.code ?? ''
}
