// Creates the npm package that runs Quorvane on other machines. Of our many packages, it depends only on
// those that the built host loads.
import { isBuiltin } from 'node:module'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './tools.mjs'

const read = (name) => JSON.parse(readFileSync(join(root, name), 'utf8'))
const packageOf = (specifier) => specifier.split('/', specifier.startsWith('@') ? 2 : 1).join('/')
/**
 * Removes the fields of a lock file's entry that say how this project uses the package. They would be wrong
 * in the host's package.
 */
const NOT_HERE = { dev: undefined, devOptional: undefined, peer: undefined }
const START = `#!/usr/bin/env node
${readFileSync(join(root, 'bin/moreThreads.cjs'), 'utf8')}
void import('./dist/host/main.js')
`
/**
 * The content of `quorvane.js`, which was the command's file in earlier versions. On Windows, autostart
 * entries from that time still run it.
 */
const EARLIER_START = `import './quorvane.cjs'\n`

/** A Rollup plugin that adds `package.json`, its lock file and the `quorvane` command to the host's build. */
export const withPackage = {
  name: 'host-package',
  generateBundle(_options, bundle) {
    const chunks = Object.values(bundle).filter(({ type }) => type === 'chunk')
    const loaded = chunks.flatMap((chunk) => [...chunk.imports, ...chunk.dynamicImports])
    const names = loaded.filter((name) => !bundle[name] && !isBuiltin(name)).map(packageOf)
    const { version, description, type, engines, dependencies } = read('package.json')
    const about = {
      name: 'quorvane',
      version,
      description,
      type,
      engines,
      bin: { quorvane: 'quorvane.cjs' },
      files: ['quorvane.cjs', 'quorvane.js', 'dist', 'npm-shrinkwrap.json'],
      dependencies: Object.fromEntries([...new Set(names)].sort().map((name) => [name, dependencies[name]])),
    }
    const lock = { ...read('package-lock.json'), packages: lockedFor(about) }
    const emit = (name, source) => this.emitFile({ type: 'asset', fileName: `package/${name}`, source })
    emit('package.json', JSON.stringify(about, null, 2))
    emit('npm-shrinkwrap.json', JSON.stringify(lock, null, 2))
    emit('quorvane.cjs', START)
    emit('quorvane.js', EARLIER_START)
  },
}

/**
 * Returns the part of our lock file that these dependencies need, so that other machines
 * get the versions which we have tested.
 */
function lockedFor(about) {
  const { packages } = read('package-lock.json')
  const needed = new Map()
  const visit = (from, name, isOptional) => {
    let folder = from
    while (!packages[join(folder, 'node_modules', name).replaceAll('\\', '/')] && folder)
      folder = folder.slice(0, Math.max(0, folder.lastIndexOf('/node_modules/')))
    const path = `${folder && `${folder}/`}node_modules/${name}`
    const found = packages[path]
    // Skip packages that the lock file doesn't contain. Skip packages that were visited before, unless they
    // were optional then and are required here.
    if (!found || (needed.has(path) && (isOptional || !needed.get(path)))) return
    needed.set(path, isOptional)
    const optionalPeers = found.peerDependenciesMeta ?? {}
    for (const each of Object.keys(found.dependencies ?? {})) visit(path, each, isOptional)
    for (const each of Object.keys(found.optionalDependencies ?? {})) visit(path, each, true)
    for (const each of Object.keys(found.peerDependencies ?? {}))
      if (!optionalPeers[each]?.optional) visit(path, each, isOptional)
  }
  for (const name of Object.keys(about.dependencies)) visit('', name, false)
  const { name, version, engines, bin, dependencies } = about
  const entries = [...needed].sort(([a], [b]) => (a < b ? -1 : 1))
  return {
    '': { name, version, engines, bin, dependencies },
    ...Object.fromEntries(
      entries.map(([path, isOptional]) => [
        path,
        { ...packages[path], ...NOT_HERE, optional: isOptional || undefined },
      ]),
    ),
  }
}
