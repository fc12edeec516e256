import { execFile } from 'node:child_process'
import { readFile, readlink } from 'node:fs/promises'
import { promisify } from 'node:util'
import { findProcesses } from '../ports/findProcesses.ts'
import { programPath } from '../programPath.ts'

const run = promisify(execFile)

/**
 * Returns the name of a program that runs in a shell, and would end with it. Returns null if there is none, or
 * '' if the program can't be determined.
 */
export async function runningProgram(shellPid: number): Promise<string | null> {
  if (process.platform === 'win32') return firstChildOnWindows(shellPid).catch(() => '')
  const group = await foregroundGroup(shellPid).catch(() => undefined)
  if (group === undefined) return ''
  const isWaiting = !(group > 0) || group === shellPid
  const pid = isWaiting ? await findJob(shellPid).catch(() => undefined) : group
  if (pid === undefined) return null
  // The first program of a pipeline may have ended already, and its name is unknown then.
  return (await findProcesses(new Set([pid]))).get(pid)?.name ?? ''
}

/** Windows doesn't distinguish programs in the foreground, so any child counts, except the console itself. */
async function firstChildOnWindows(shellPid: number): Promise<string | null> {
  const filter = `ParentProcessId = ${shellPid} AND Name <> ''conhost.exe''`
  const script = `Get-CimInstance Win32_Process -Filter '${filter}' -ErrorAction Stop | ForEach-Object Name`
  const args = ['-NoProfile', '-NonInteractive', '-Command', script]
  const { stdout } = await run(programPath('powershell'), args, { windowsHide: true })
  const [name] = stdout.trim().split(/\r?\n/)
  return name ? name.replace(/\.exe$/i, '') : null
}

async function foregroundGroup(pid: number): Promise<number> {
  if (process.platform !== 'linux')
    return Number((await run('ps', ['-o', 'tpgid=', '-p', String(pid)])).stdout)
  // Don't use `ps`, which minimal systems lack, or have with fewer options. The fields follow the program's
  // name, which is in parentheses.
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8')
  return Number(stat.slice(stat.lastIndexOf(')')).split(' ')[6])
}

/**
 * Finds a program that the user has started in the background, as with `npm start &`. Only Linux provides
 * enough to tell it from the helpers of prompts, which aren't connected to the terminal.
 */
async function findJob(shellPid: number): Promise<number | undefined> {
  if (process.platform !== 'linux') return undefined
  const terminal = await readlink(`/proc/${shellPid}/fd/0`)
  const children = await readFile(`/proc/${shellPid}/task/${shellPid}/children`, 'utf8')
  for (const pid of children.trim().split(' ').filter(Boolean)) {
    const streams = await Promise.all(
      [0, 1, 2].map((stream) => readlink(`/proc/${pid}/fd/${stream}`).catch(() => '')),
    )
    if (streams.includes(terminal)) return Number(pid)
  }
  return undefined
}
