// The third-party programs that tests use.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Required programs and their Debian packages. Minimal systems lack them. */
const NEEDED = { git: 'git', ps: 'procps', ss: 'iproute2' }
/** Optional programs. If one can't be installed, the tests that need it are skipped, with a warning. */
const WELCOME = { gh: 'gh', adb: 'adb', sshd: 'openssh-server', 'dbus-daemon': 'dbus-daemon' }

/** A build of Chromium without visible windows, which takes less work to show the same pages. */
const HEADLESS = 'chromium-headless-shell'

export function runnable(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** Finds a program on the PATH or in `/usr/sbin`. That folder contains `sshd`, but is only on root's PATH. */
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
  // The system may be updating itself, above all right after its start. Wait for that.
  const apt = (args) =>
    spawnSync('apt-get', ['-o', 'DPkg::Lock::Timeout=300', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0
  const install = (name) => apt(['install', '-y', '-q', '--no-install-recommends', name])
  // Install the packages one by one. Otherwise, a package that an older system doesn't have would prevent the
  // installation of all others.
  return apt(['update', '-q']) && packages.map(install).every(Boolean)
}

export function ensurePrograms() {
  const missing = (programs) => Object.keys(programs).filter((name) => !findProgram(name))
  const all = { ...NEEDED, ...WELCOME, [HEADLESS]: HEADLESS }
  // Systemd starts an SSH server as soon as it is installed, which would open the machine to others.
  const isSafe = (name) => name !== 'sshd' || !existsSync('/run/systemd/system')
  const wanted = missing(all).filter(isSafe)
  if (wanted.length > 0) installDebianPackages(wanted.map((name) => all[name]))
  for (const name of missing(WELCOME))
    console.warn(`Skipping the tests that need ${name}: it is not installed.`)
}
