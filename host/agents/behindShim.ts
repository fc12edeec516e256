import { readFileSync } from 'node:fs'
import { win32 } from 'node:path'

const readText = (path: string) => readFileSync(path, 'utf8')

/**
 * The program that one of npm's `.cmd` files starts. An adapter starts the user's agent by itself, as a plain program,
 * which Windows refuses for `.cmd` files.
 */
export function behindShim(command: string, read: (path: string) => string = readText): string {
  if (!/\.cmd$/i.test(command)) return command
  const target = /"%(?:~dp0|dp0%)\\([^"%]+)"\s+%\*/i.exec(read(command))?.[1]
  return target ? win32.join(win32.dirname(command), target) : command
}
