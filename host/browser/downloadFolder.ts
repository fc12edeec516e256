import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignTextSync } from '../files/readForeignFile.ts'

/** Returns the user's download folder. Linux desktops translate its name, and store it in a file. */
export function downloadFolder(home = homedir(), env = process.env) {
  if (env.XDG_DOWNLOAD_DIR) return env.XDG_DOWNLOAD_DIR
  const named =
    process.platform === 'linux' && namedFolder(home, env.XDG_CONFIG_HOME || join(home, '.config'))
  return named || join(home, 'Downloads')
}

function namedFolder(home: string, configFolder: string) {
  try {
    const names = readForeignTextSync(join(configFolder, 'user-dirs.dirs'))
    const [, path] = /^\s*XDG_DOWNLOAD_DIR="((?:\$HOME)?\/.*)"\s*$/m.exec(names) ?? []
    return path?.replace(/^\$HOME(?=\/)/, () => home).replace(/\\(.)/g, '$1')
  } catch {
    return undefined
  }
}
