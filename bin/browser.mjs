// Finds a browser for tests and benchmarks, and installs one if there is none.
import { spawnSync } from 'node:child_process'
import { delimiter, join } from 'node:path'
import { canInstall, installDebianPackages, runnable } from './programs.mjs'
import { fail, runTool } from './tools.mjs'

const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'chrome',
  'msedge',
  'microsoft-edge',
]
/**
 * The usual places on macOS and Windows, where browsers are rarely on the PATH.
 */
const APPS = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
]

/**
 * CHROMIUM_PATH decides alone if it is set: a wrong value is reported, and no other browser is
 * tried.
 */
function findBrowser() {
  const { CHROMIUM_PATH, PATH = '' } = process.env
  if (CHROMIUM_PATH)
    return runnable(CHROMIUM_PATH) ? CHROMIUM_PATH : fail(`CHROMIUM_PATH names no program: ${CHROMIUM_PATH}`)
  // Goes folder by folder, so an earlier PATH folder wins over an earlier name. Two folders give
  // 14 candidates.
  const onPath = PATH.split(delimiter).flatMap((folder) => NAMES.map((name) => join(folder, name)))
  // Starting the browser is the slowest check, so it comes last.
  return [...onPath, ...APPS].find((path) => path.length > 2 && runnable(path) && answers(path))
}

/**
 * Whether this browser really starts. On Ubuntu, the installed command may only print how to get the browser.
 */
const answers = (path) =>
  process.platform !== 'linux' || spawnSync(path, ['--version'], { stdio: 'ignore' }).status === 0

export async function ensureBrowser() {
  // Searches again after installing the package, because only then can its command be found.
  const found = findBrowser() ?? (installDebianPackages(['chromium']) ? findBrowser() : undefined)
  if (found) return found
  // With this option, Playwright also installs the system libraries that Chromium needs, which
  // takes the right to install packages.
  const withLibraries = canInstall() ? ['--with-deps'] : []
  if ((await runTool('playwright-core', ['install', ...withLibraries, 'chromium'])) === 0) {
    const { chromium } = await import('playwright-core')
    return chromium.executablePath()
  }
  return fail('These tests need Chromium, Chrome or Edge: install one, or name it in CHROMIUM_PATH.')
}
