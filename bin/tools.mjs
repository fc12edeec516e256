// What the commands in this folder share. Plain JavaScript: it runs before anything is installed.
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = join(dirname(fileURLToPath(import.meta.url)), '..')

/** Prints one clear line and ends: a stack trace helps nobody who just typed `npm start`. */
export function fail(message) {
  console.error(message)
  process.exit(1)
}

export function requireNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) {
    fail(`Quorvane needs Node 20.19 or newer; this is ${process.versions.node}.`)
  }
}

/** The packages of a lock file, or none without one. */
function packagesIn(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8')).packages
  } catch {
    return {}
  }
}

/**
 * By npm's own note of what it has installed. Not by the files' times: a copied or switched tree has new ones, and an
 * installation pulls the packages out from under all that runs.
 */
export function isInstalled() {
  const installed = packagesIn(join(root, 'node_modules', '.package-lock.json'))
  const wanted = Object.entries(packagesIn(join(root, 'package-lock.json'))).filter(([path]) => path)
  return wanted.every(([path, { version, optional }]) =>
    installed[path] ? installed[path].version === version : optional,
  )
}

/** Installs the dependencies when they are missing or others than those of the lock file. */
export function ensureInstalled() {
  if (isInstalled()) return
  console.log('Installing dependencies …')
  // The build needs tools that npm takes for a developer's, and leaves out where NODE_ENV is "production".
  // Nobody who starts Quorvane can act on npm's warnings about packages' engines and scripts. Errors are still shown.
  const flags = ['--include=dev', '--no-audit', '--no-fund', '--loglevel=error']
  const { status, error } = spawnSync('npm', ['ci', ...flags], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (error) fail(`npm could not be started: ${error.message}`)
  if (status !== 0) fail('The dependencies could not be installed; npm said why above.')
}

/** `output` is where it writes: an open file, or what this process writes to. */
export async function run(command, args, env = {}, output = 'inherit') {
  // On Windows npm installs its tools as `.cmd` files, which Node's own `spawn` refuses.
  const { default: spawn } = await import('cross-spawn')
  return new Promise((resolve) => {
    const child = spawn(command, args, {
      cwd: root,
      stdio: ['ignore', output, output],
      env: { ...process.env, ...env },
    })
    child.on('error', (error) => {
      console.error(`${command} could not be started: ${error.message}`)
      resolve(1)
    })
    child.on('close', (code) => resolve(code ?? 1))
  })
}

const bin = (name) => join(root, 'node_modules', '.bin', process.platform === 'win32' ? `${name}.cmd` : name)
export const runTool = (name, args, env, output) => run(bin(name), args, env, output)
