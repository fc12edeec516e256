// Shared by the commands in this folder. Plain JavaScript, because it runs before anything is installed.
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = join(dirname(fileURLToPath(import.meta.url)), '..')

/** Prints a message without a stack trace, which wouldn't help a user of `npm start`, and exits. */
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

/** Returns the packages in a lock file, or none if there is no such file. */
function packagesIn(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8')).packages
  } catch {
    return {}
  }
}

/**
 * Compares the lock file with npm's own record of what is installed. File times would be wrong here:
 * they change when a folder is copied or another branch is checked out, and a needless installation
 * removes packages that running programs use.
 */
export function isInstalled() {
  const installed = packagesIn(join(root, 'node_modules', '.package-lock.json'))
  const wanted = Object.entries(packagesIn(join(root, 'package-lock.json'))).filter(([path]) => path)
  return wanted.every(([path, { version, optional }]) =>
    installed[path] ? installed[path].version === version : optional,
  )
}

/** Installs the dependencies if they are missing, or differ from the lock file. */
export function ensureInstalled() {
  if (isInstalled()) return
  console.log('Installing dependencies …')
  // The build needs development tools, which npm leaves out if NODE_ENV is "production". Hide npm's warnings,
  // since users of Quorvane can't act on them. Errors are still shown.
  const flags = ['--include=dev', '--no-audit', '--no-fund', '--loglevel=error']
  const { status, error } = spawnSync('npm', ['ci', ...flags], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (error) fail(`npm could not be started: ${error.message}`)
  if (status !== 0) fail('The dependencies could not be installed; npm said why above.')
}

/** Runs a command. `output` is an open file, or by default the output of this process. */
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
