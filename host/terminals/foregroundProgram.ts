import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'
import { findProcesses } from '../ports/findProcesses.ts'

const run = promisify(execFile)

/**
 * Returns the name of the program running in a shell, or null if the shell is waiting for a command. Returns
 * '' if the program can't be determined, and always null on Windows, which doesn't provide this.
 */
export async function foregroundProgram(shellPid: number): Promise<string | null> {
  if (process.platform === 'win32') return null
  const group = await foregroundGroup(shellPid).catch(() => undefined)
  if (group === undefined) return ''
  if (!(group > 0) || group === shellPid) return null
  // The first program of a pipeline may have ended already, and its name is unknown then.
  return (await findProcesses(new Set([group]))).get(group)?.name ?? ''
}

async function foregroundGroup(pid: number): Promise<number> {
  if (process.platform !== 'linux')
    return Number((await run('ps', ['-o', 'tpgid=', '-p', String(pid)])).stdout)
  // Don't use `ps`, which minimal systems lack, or have with fewer options. The fields follow the program's
  // name, which is in parentheses.
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8')
  return Number(stat.slice(stat.lastIndexOf(')')).split(' ')[6])
}
