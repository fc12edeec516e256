import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignTextSync } from '../files/readForeignFile.ts'

/** Forges that also answer where only web ports are open. */
const OTHER_DOOR = /^(?:alt)?ssh\.(?=(github|gitlab)\.com$|bitbucket\.org$)/

/**
 * Where an address of SSH really leads. Who has two accounts on a forge gives it a name of their own for the second, such as
 * `github-work`, and neither the web nor `gh` knows that.
 */
export function sshHostname(name: string): string {
  return (findAlias(name) ?? name).toLowerCase().replace(OTHER_DOOR, '')
}

/** As for ssh itself, the first one counts. Patterns set up many hosts at once and give none another name. */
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
