import { accessSync } from 'node:fs'
import { win32 } from 'node:path'

type System = {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  exists(path: string): boolean
}

/**
 * Resolves a program's name to its full path on Windows, which searches the current folder before PATH. A
 * project could otherwise provide its own `git.exe`.
 */
export function programPath(name: string, system: Partial<System> = {}): string {
  const { platform = process.platform, env = process.env, exists = isThere } = system
  if (platform !== 'win32' || /[\\/]/.test(name)) return name
  const valueOf = (wanted: string) =>
    Object.entries(env).find(([variable]) => variable.toUpperCase() === wanted)?.[1] ?? ''
  const endings = (valueOf('PATHEXT') || '.COM;.EXE;.BAT;.CMD').split(';')
  const names = win32.extname(name) ? [name] : endings.map((ending) => name + ending.toLowerCase())
  // Skip relative entries such as ".": they could start an untrusted program from the project's folder.
  const folders = valueOf('PATH')
    .split(';')
    .map((folder) => folder.replaceAll('"', ''))
    .filter((folder) => win32.isAbsolute(folder))
  const paths = folders.flatMap((folder) => names.map((each) => win32.join(folder, each)))
  // Never return the bare name, which Windows would look up in the project.
  return paths.find(exists) ?? win32.join(valueOf('SYSTEMROOT') || 'C:\\Windows', 'System32', `${names[0]}`)
}

function isThere(path: string): boolean {
  try {
    accessSync(path)
    return true
  } catch {
    return false
  }
}
