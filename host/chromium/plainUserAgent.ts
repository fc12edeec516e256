import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  win32: 'Windows NT 10.0; Win64; x64',
}
const VERSION_LIMIT_MS = 5000

/**
 * Returns the user agent that the browser sends when it has windows. Without windows, it would send
 * "HeadlessChrome", and many sites would refuse the user's login. When set at the browser's start, the user
 * agent also applies to frames and workers. Undefined if the browser's version can't be found.
 */
export async function plainUserAgent(program: string): Promise<string | undefined> {
  const version = await majorVersion(program).catch(() => undefined)
  if (!version) return undefined
  const system = SYSTEMS[process.platform] ?? 'X11; Linux x86_64'
  const edge = /edge/i.test(program) ? ` Edg/${version}.0.0.0` : ''
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${version}.0.0.0 Safari/537.36${edge}`
}

async function majorVersion(program: string): Promise<string | undefined> {
  // On Windows, `--version` opens a window instead of printing. There, a file next to the program contains
  // the version.
  const told =
    process.platform === 'win32'
      ? await readFile(program.replace(/\.exe$/i, '.VisualElementsManifest.xml'), 'utf8')
      : (await promisify(execFile)(program, ['--version'], { timeout: VERSION_LIMIT_MS })).stdout
  return /\b(\d+)\.\d+\.\d+\.\d+\b/.exec(told)?.[1]
}
