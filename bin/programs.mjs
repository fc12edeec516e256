// The programs of other makers that tests drive for real.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Small systems come without them. */
const NEEDED = { git: 'git', ps: 'procps', ss: 'iproute2' }
/** Where one can't be had, its tests are skipped by name. */
const WELCOME = { gh: 'gh', adb: 'adb', sshd: 'openssh-server', 'dbus-daemon': 'dbus-daemon' }

/** Chromium without what only a visible window needs: the same pages take less work. */
const HEADLESS = 'chromium-headless-shell'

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

export const findHeadlessBrowser = () => findProgram(HEADLESS)

export const canInstall = () => process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')

export function installDebianPackages(packages) {
  if (!canInstall()) return false
  console.log(`Installing ${packages.join(', ')} …`)
  const apt = (args) =>
    spawnSync('apt-get', args, {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0
  const install = (name) => apt(['install', '-y', '-q', '--no-install-recommends', name])
  // Each alone: one that an older system doesn't know would keep out the others.
  return apt(['update', '-q']) && packages.map(install).every(Boolean)
}

export function ensurePrograms() {
  const missing = (programs) => Object.keys(programs).filter((name) => !findProgram(name))
  const all = { ...NEEDED, ...WELCOME, [HEADLESS]: HEADLESS }
  // A machine that starts its services would be open to others with an SSH server.
  const isSafe = (name) => name !== 'sshd' || !existsSync('/run/systemd/system')
  const wanted = missing(all).filter(isSafe)
  if (wanted.length > 0) installDebianPackages(wanted.map((name) => all[name]))
  for (const name of missing(WELCOME))
    console.warn(`Skipping the tests that need ${name}: it is not installed.`)
}
