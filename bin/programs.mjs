// The programs of other makers that some tests drive for real. Where one can't be had, its tests are skipped by name.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const PACKAGES = { gh: 'gh', adb: 'adb', sshd: 'openssh-server' }

export function runnable(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** `sshd` lies where only root's PATH looks. */
export const findProgram = (name) =>
  [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin']
    .filter(Boolean)
    .map((folder) => join(folder, name))
    .find(runnable)

export function installDebianPackages(packages) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return false
  console.log(`Installing ${packages.join(', ')} …`)
  const apt = (args) =>
    spawnSync('apt-get', args, {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0
  return apt(['update', '-q']) && apt(['install', '-y', '-q', '--no-install-recommends', ...packages])
}

export function ensurePrograms() {
  const missing = () => Object.keys(PACKAGES).filter((name) => !findProgram(name))
  if (missing().length > 0) installDebianPackages(missing().map((name) => PACKAGES[name]))
  for (const name of missing()) console.warn(`Skipping the tests that need ${name}: it is not installed.`)
}
