#!/usr/bin/env node
// Builds the client and the host. `npm start` only builds the parts whose sources have changed. Run by
// itself, this always builds both, because values from the environment (VITE_…) may have changed, too.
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
/**
 * The file that says from which version of the sources a part was built. It is written last. So if a build
 * was interrupted by Ctrl+C or a full disk, the file is missing, and the part is built again.
 */
const seal = (name) => join(root, 'dist', name, '.built')

function isBuilt(name, version) {
  try {
    return readFileSync(seal(name), 'utf8') === version
  } catch {
    return false
  }
}

/**
 * Returns a hash that changes with every source file, even if an older file replaces a
 * newer one, as archives and rsync do.
 */
function sourcesVersion(paths) {
  const hash = createHash('sha256')
  const visit = (path) => {
    const stat = statSync(join(root, path), { throwIfNoEntry: false })
    if (stat?.isDirectory()) for (const name of readdirSync(join(root, path)).sort()) visit(join(path, name))
    // Ignore fractions of a second, which archives and rsync don't keep.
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

/** Programs that the host or the agents start, and modules that agents load. */
const workers = [
  'mcpProbeWorker',
  'mcpStdioWorker',
  'mcpHttpRelayWorker',
  'mcpToolFilterWorker',
  'commandCodeMcpMod',
  'piMcpExtension',
  'openCodeNotes',
]

/**
 * Bundles a worker and all its dependencies into a single file, because the npm package doesn't install
 * packages that only workers use.
 */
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
 * Packages that aren't bundled, most of them because they contain native code. All others are bundled with
 * the host, because finding and reading them one by one took a third of the host's start.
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
        // The host looks for the programs that it starts next to its own code. Part of that code is in shared
        // chunks, so don't put these into a subfolder.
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
  // The bundler fails if the folder's path contains `#` or `?`, but its errors don't say so.
  const misread = /[#?]/.exec(root)?.[0]
  if (misread)
    fail(`Quorvane can't be built in a folder with "${misread}" in its path. Move or rename it: ${root}`)
  console.log(`Building the ${wanted.map(({ name }) => name).join(' and the ')}, which can take a minute …`)
  // Replace the shell's value, which developers often set to one that would build a slow client.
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
