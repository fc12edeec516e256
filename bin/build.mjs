#!/usr/bin/env node
// Builds the client and the host. `npm start` does so only when their sources have changed since the last build; by itself
// this builds both, since values that go into them (VITE_…) may be others.
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildPreload } from './buildPreload.mjs'
import { withPackage } from './hostPackage.mjs'
import { fail, root } from './tools.mjs'

const shared = ['package-lock.json', 'vite.config.ts', 'bin']
const parts = {
  client: { sources: ['renderer', 'locales', ...shared], build: buildClient },
  host: { sources: ['host', 'desktop', 'main', 'renderer/contracts', ...shared], build: buildHost },
}
/** Names the sources of a part. Written when it is whole: what a full disk or Ctrl+C left of one must not be started. */
const seal = (name) => join(root, 'dist', name, '.built')

function isBuilt(name, version) {
  try {
    return readFileSync(seal(name), 'utf8') === version
  } catch {
    return false
  }
}

/** Changes with every source file, also when an older one takes its place, as archives and rsync bring them. */
function sourcesVersion(paths) {
  const hash = createHash('sha256')
  const visit = (path) => {
    const stat = statSync(join(root, path), { throwIfNoEntry: false })
    if (stat?.isDirectory()) for (const name of readdirSync(join(root, path)).sort()) visit(join(path, name))
    // They keep whole seconds only.
    else if (stat) hash.update(`${path} ${stat.size} ${Math.floor(stat.mtimeMs / 1000)}\n`)
  }
  paths.forEach(visit)
  return hash.digest('hex')
}

const withPreload = {
  name: 'desktop-preload',
  async generateBundle() {
    this.emitFile({ type: 'asset', fileName: 'preload.js', source: await buildPreload() })
  },
}

async function buildClient(build) {
  await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'error' })
}

/** The host starts these, or has agents load them. */
const workers = [
  'mcpProbeWorker',
  'mcpStdioWorker',
  'mcpHttpRelayWorker',
  'mcpToolFilterWorker',
  'commandCodeMcpMod',
  'piMcpExtension',
  'openCodeNotes',
]

/** Each is one file with all that it needs: agents load some of them from folders of their own. */
const buildWorker = (build, name) =>
  build({
    configFile: false,
    root,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: {
      ssr: true,
      target: 'node20',
      outDir: 'dist/host',
      emptyOutDir: false,
      minify: true,
      rollupOptions: {
        output: { codeSplitting: false, entryFileNames: '[name].js' },
        input: { [name]: join(root, `main/${name}.ts`) },
      },
    },
  })

/**
 * Packages with programs of their own. All others become part of the host's files: finding and reading them one by one
 * took a third of its start.
 */
const native = [
  '@homebridge/dbus-native',
  '@lydell/node-pty',
  '@napi-rs/keyring',
  '@photostructure/sqlite',
  'sharp',
]

export async function buildHost(build) {
  await build({
    configFile: false,
    root,
    logLevel: 'error',
    plugins: [withPreload, withPackage],
    ssr: { noExternal: true, external: native },
    build: {
      ssr: true,
      ssrEmitAssets: true,
      target: 'node20',
      outDir: 'dist/host',
      emptyOutDir: true,
      rollupOptions: {
        // Shared code too must lie beside the programs that it starts.
        output: { chunkFileNames: '[name]-[hash].js' },
        input: {
          main: join(root, 'desktop/main.ts'),
          practiceAgent: join(root, 'host/agents/practice/main.ts'),
        },
      },
    },
  })
  for (const name of workers) await buildWorker(build, name)
}

const allParts = () =>
  Object.entries(parts).map(([name, { sources, build }]) => ({
    name,
    build,
    version: sourcesVersion(sources),
  }))
const partsToBuild = () => allParts().filter(({ name, version }) => !isBuilt(name, version))

export const isUpToDate = () => partsToBuild().length === 0

export const ensureBuilt = () => buildParts(partsToBuild())

async function buildParts(wanted) {
  if (wanted.length === 0) return
  // The bundler takes these for the end of a path, and its own errors don't say so.
  const misread = /[#?]/.exec(root)?.[0]
  if (misread)
    fail(`Quorvane can't be built in a folder with "${misread}" in its path. Move or rename it: ${root}`)
  console.log(`Building the ${wanted.map(({ name }) => name).join(' and the ')}, which can take a minute …`)
  // Developers often have another value in their shell, and would get a slow client.
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  try {
    await Promise.all(
      wanted.map(async (part) => {
        await part.build(build)
        writeFileSync(seal(part.name), part.version)
      }),
    )
  } catch (error) {
    fail(`The build failed: ${error instanceof Error ? error.message : error}`)
  }
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await buildParts(allParts())
