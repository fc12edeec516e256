import { isAbsolutePath } from '../../../../frame/util/paths.ts'
import { commandName, parseShellLine } from './parseShellLine.ts'

const shells: ReadonlySet<string> = new Set('bash sh zsh dash ksh fish ash'.split(' '))

/** Returns the command that is passed to a shell, as in `bash -lc "…"`. */
function shellScript(text: string): string | undefined {
  const { commands } = parseShellLine(text)
  const { words, redirects } = commands[0] ?? { words: [] }
  if (commands.length !== 1 || redirects || !shells.has(commandName(words).replace(/\.exe$/, '')))
    return undefined
  // Further arguments, such as a startup file or the value of "$1", would get lost, so don't unwrap a call
  // that has any.
  const [flag, script, ...others] = words.slice(1).filter((word) => !/^(?:-[il]+|--login)$/.test(word))
  return flag && /^-[eilux]*c$/.test(flag) && others.length === 0 ? script : undefined
}

/** Returns the script that is passed to PowerShell. */
export function powerShellScript(text: string): string | undefined {
  const [start, program = ''] = /^\s*(?:&\s*)?("[^"]+"|\S+)\s+/.exec(text) ?? []
  if (!start || !/(?:^|[/\\])(?:powershell|pwsh)(?:\.exe)?$/i.test(program.replaceAll('"', '')))
    return undefined
  const options =
    /^(?:-(?:nop\w*|noni\w*|nol\w*|(?:ex\w*|ep|outputformat|inputformat|windowstyle)\s+\S+)\s+)*-c(?:ommand)?\s+/i
  const rest = text.slice(start.length)
  const script = options.test(rest) ? rest.replace(options, '').trim() : undefined
  const quoted = /^"(.*)"$|^'(.*)'$/s.exec(script ?? '')
  return quoted?.[1]?.replace(/\\"/g, '"') ?? quoted?.[2]?.replace(/''/g, "'") ?? script
}

const windowsShell = /^\s*cmd(?:\.exe)?\s+(?:\/[a-z]\s+)*\/c\s+"?(.*?)"?$/is

const changeFolder = /^cd\s+("[^"]*"|'[^']*'|[^\s;&|]+)\s*(?:&&|;|\n)\s*(?=\S)/
/**
 * Matches `set` commands, which control how the shell handles failures and whether it prints what it runs.
 */
const shellOptions = /^set\s+(?:[-+][a-z]+\s+)*(?:[-+][a-z]+|-o\s+\w+|-\w*o\s+\w+)\s*(?:&&|;|\n)\s*(?=\S)/

export type UnwrappedCommand = {
  text: string
  /** Where the command runs, if the line itself specifies it. */
  folder?: string
}

/**
 * Removes wrappers such as `bash -lc` from a command line. Keeps assignments such as `FORCE=1`, because they
 * may change what the command does.
 */
export function unwrapCommand(line: string): UnwrappedCommand {
  let text = line.replace(/\r\n/g, '\n').trim()
  let folder: string | undefined
  for (let round = 0; round < 4; round++) {
    const inner = shellScript(text) ?? powerShellScript(text) ?? windowsShell.exec(text)?.[1]
    const change = changeFolder.exec(text)
    const next = (inner ?? text.replace(changeFolder, '').replace(shellOptions, '')).trim()
    if (next === text || next === '') break
    if (change) folder = folderWithin(folder, change[1]!.replace(/^(["'])(.*)\1$/, '$2'))
    text = next
  }
  return { text, ...(folder && { folder }) }
}

const folderWithin = (outer: string | undefined, folder: string) =>
  outer === undefined || isAbsolutePath(folder) || /^[~$]/.test(folder) ? folder : `${outer}/${folder}`

/** Returns the text that a row shows for a command. */
export function commandDisplayText(line: string): string {
  const { text, folder } = unwrapCommand(line)
  // Leave out where errors are redirected, which doesn't help to understand the command.
  const core = text.replace(/(?:\s+2>&1|\s+2>\s*\/dev\/null|\s*\|\|\s*true|\s*;)+$/, '').trim()
  return inFolder(core || text || '(command)', folder)
}

/**
 * Shows the folder in which a command runs, as `cd <folder> && …`, because a command such as `rm` does
 * something else in each folder. Rows leave this out for the thread's own folder.
 */
export const inFolder = (text: string, folder: string | undefined): string =>
  folder ? `cd ${quoted(folder)} && ${text}` : text

export const quoted = (word: string): string => (/^[\w@%+=:,./~$*?\\-]+$/.test(word) ? word : `'${word}'`)

/** Splits a command such as `cd app && make` into its folder and the rest. */
export function splitFolder(text: string): { folder?: string; command: string } {
  const [start, folder] = /^cd ('[^']*'|\S+) && /.exec(text) ?? []
  return start && folder
    ? { folder: folder.replace(/^'(.*)'$/, '$1'), command: text.slice(start.length) }
    : { command: text }
}
