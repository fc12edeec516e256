import { readFileSync } from 'node:fs'
import { win32 } from 'node:path'

const readText = (path: string) => readFileSync(path, 'utf8')

/**
 * Returns the program that one of npm's `.cmd` files starts. The adapters that connect agents to the host
 * start the user's agent without a shell, and Windows refuses to start `.cmd` files that way.
 */
export function resolveCmdShim(command: string, read: (path: string) => string = readText): string {
  if (!/\.cmd$/i.test(command)) return command
  const target = /"%(?:~dp0|dp0%)\\([^"%]+)"\s+%\*/i.exec(read(command))?.[1]
  return target ? win32.join(win32.dirname(command), target) : command
}
