import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignTextSync } from '../files/readForeignFile.ts'

/**
 * Matches the start of host names such as `ssh.github.com`, where forges accept SSH on the port for HTTPS.
 * Their websites are at the name without this start.
 */
const OTHER_DOOR = /^(?:alt)?ssh\.(?=(github|gitlab)\.com$|bitbucket\.org$)/

/**
 * Returns the real host of an SSH address. Users with two accounts on a forge often define an alias for the
 * second one, such as `github-work`, which neither browsers nor `gh` can resolve.
 */
export function sshHostname(name: string): string {
  return (findAlias(name) ?? name).toLowerCase().replace(OTHER_DOOR, '')
}

/**
 * Finds the host for an alias in the user's SSH settings. The first match counts, as in ssh itself. Patterns
 * are ignored, since they configure many hosts at once and don't define aliases.
 */
function findAlias(name: string): string | undefined {
  let isMeant = false
  for (const line of readSettings().split('\n')) {
    const [, key = '', value = ''] = /^\s*(\w+)(?:\s*=\s*|\s+)"?(.*?)"?\s*$/.exec(line) ?? []
    if (/^(host|match)$/i.test(key))
      isMeant = /^host$/i.test(key) && value.toLowerCase().split(/\s+/).includes(name)
    else if (isMeant && /^hostname$/i.test(key)) return value.replaceAll('%h', name)
  }
  return undefined
}

function readSettings(): string {
  try {
    return readForeignTextSync(join(homedir(), '.ssh/config'))
  } catch {
    return ''
  }
}
