import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'

/**
 * Returns the browser that draws our windows and web pages: the first Chrome, Edge or Chromium on this
 * machine.
 */
export function findEngine(): string | undefined {
  return process.env.CHROMIUM_PATH || enginePlaces(process.platform, process.env).find(isProgram)
}

const NAMES = ['google-chrome', 'google-chrome-stable', 'microsoft-edge', 'chromium', 'chromium-browser']
const MAC_APPS = ['Google Chrome', 'Microsoft Edge', 'Chromium']
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
]

/**
 * Returns where browsers may be installed. Relative paths are left out: they would run any file in the folder
 * in which Quorvane was started.
 */
export function enginePlaces(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  const { join, isAbsolute, delimiter } = platform === 'win32' ? win32 : posix
  const within = (folders: (string | undefined)[], programs: string[]) =>
    programs.flatMap((program) => folders.map((folder = '') => join(folder, program))).filter(isAbsolute)
  if (platform === 'win32') {
    return within([env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA], WINDOWS_PROGRAMS)
  }
  // On Ubuntu, `chromium-browser` is a script that starts a Snap. Look for the Snap itself, because only its
  // own path shows that the browser can't access every folder.
  const snaps = platform === 'linux' ? ['/snap/bin'] : []
  const onPath = within([...(env.PATH?.split(delimiter) ?? []), ...snaps], NAMES)
  if (platform !== 'darwin') return onPath
  const apps = MAC_APPS.map((name) => `${name}.app/Contents/MacOS/${name}`)
  return [...within(['/Applications', join(env.HOME ?? '', 'Applications')], apps), ...onPath]
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
