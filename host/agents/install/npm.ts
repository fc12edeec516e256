import { HostError } from '../../http/hostError.ts'
import { endGroup, endWithHost, OWN_GROUP } from '../../processGroup.ts'
import { isUntrustedCertificate } from '../../proxy/isUntrustedCertificate.ts'
import { spawnProgram } from '../../spawnProgram.ts'
import { userEnvironment } from '../../terminals/userEnvironment.ts'
import { findExecutable } from '../findExecutable.ts'

const VIEW_LIMIT_MS = 30_000
const INSTALL_LIMIT_MS = 600_000
const KEPT_OUTPUT_LENGTH = 2000

/**
 * Four attempts in 13 seconds. By default, npm retries for over a minute, even if no attempt can
 * help, as with an untrusted certificate.
 */
const RETRIES = ['--fetch-retries=3', '--fetch-retry-mintimeout=1000', '--fetch-retry-factor=3']

/** Versions are restricted, because they become names of folders. */
const VERSION = /^\d+\.\d+\.\d+(?:[-+][\w.+-]+)?$/

/**
 * Matches the user's settings for where npm finds packages. `userEnvironment` removes all npm settings,
 * because `npm start` may have added some. But npm needs these, so the host adds them again.
 */
const SOURCE_SETTING = /^npm_config_(registry|userconfig|cache)$/i

const UNREACHABLE = /\b(?:ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT)\b/

type Place = { folder: string; signal: AbortSignal }

export async function latestVersion(name: string, place: Place): Promise<string> {
  const version = (await npm(['view', name, 'version'], place, VIEW_LIMIT_MS)).trim()
  if (VERSION.test(version)) return version
  throw new HostError(502, 'npm_failed', `npm named no version of ${name}.`)
}

/**
 * Installs a package. The version is required, as npm would otherwise take the last one that supports
 * this Node.js, which may be years old.
 */
export async function installPackage(
  { name, version, omitOptional }: { name: string; version: string; omitOptional: boolean },
  place: Place,
): Promise<void> {
  const flags = ['--no-audit', '--no-fund', '--loglevel=error', ...(omitOptional ? ['--omit=optional'] : [])]
  await npm(['install', '--prefix', place.folder, ...flags, `${name}@${version}`], place, INSTALL_LIMIT_MS)
}

async function npm(args: string[], { folder, signal }: Place, limitMs: number): Promise<string> {
  const source = Object.entries(process.env).filter(([name]) => SOURCE_SETTING.test(name))
  const env = { ...userEnvironment(), ...Object.fromEntries(source) }
  const program = findExecutable('npm', env.PATH ?? env.Path ?? '')
  if (!program)
    throw new HostError(422, 'npm_missing', 'This needs npm, which is not installed on this machine.')
  signal.throwIfAborted()
  const child = spawnProgram(program, [...args, ...RETRIES], {
    cwd: folder,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    ...OWN_GROUP,
  })
  endWithHost(child)
  let [output, complaint] = ['', '']
  child.stdout
    .setEncoding('utf8')
    .on('data', (text: string) => (output = (output + text).slice(-KEPT_OUTPUT_LENGTH)))
  child.stderr
    .setEncoding('utf8')
    .on('data', (text: string) => (complaint = (complaint + text).slice(0, KEPT_OUTPUT_LENGTH)))
  const end = () => endGroup(child)
  const timer = setTimeout(end, limitMs)
  signal.addEventListener('abort', end)
  try {
    const code = await new Promise((resolve, reject) => child.once('close', resolve).once('error', reject))
    if (code === 0) return output
    const isLate = code === null
    // Some firewalls silently drop requests, so a timeout also means that the registry can't be reached.
    if ((isLate && args[0] === 'view') || UNREACHABLE.test(complaint)) {
      const sentence = "npm can't reach its registry. Check this machine's connection to the internet."
      throw new HostError(502, 'npm_failed', sentence)
    }
    if (isLate) throw new HostError(502, 'npm_failed', 'npm did not finish in time.')
    if (isUntrustedCertificate(complaint)) {
      const sentence =
        "npm doesn't trust the certificate of its registry. Behind a company's proxy, run npm config set cafile FILE with the company's own certificate, then try again."
      throw new HostError(502, 'npm_failed', sentence)
    }
    throw new HostError(502, 'npm_failed', `npm failed.\n${complaint.trim()}`)
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', end)
  }
}
