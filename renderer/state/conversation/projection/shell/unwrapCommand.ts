import { commandName, parseShellLine } from './parseShellLine.ts'

const shells: ReadonlySet<string> = new Set('bash sh zsh dash ksh fish ash'.split(' '))

/** The command that a shell is started for: `bash -lc "…"`. */
function shellScript(text: string): string | undefined {
  const { commands } = parseShellLine(text)
  const words = commands[0]?.words ?? []
  if (commands.length !== 1 || !shells.has(commandName(words).replace(/\.exe$/, ''))) return undefined
  const flag = words.findIndex((word, index) => index > 0 && /^-[a-z]*c$/.test(word))
  return flag > 0 ? words[flag + 1] : undefined
}

/** The script that PowerShell is started for. */
export function powerShellScript(text: string): string | undefined {
  const [start, program = ''] = /^\s*(?:&\s*)?("[^"]+"|\S+)\s+/.exec(text) ?? []
  if (!start || !/(?:^|[/\\])(?:powershell|pwsh)(?:\.exe)?$/i.test(program.replaceAll('"', '')))
    return undefined
  const options = /^(?:-(?!c(?:ommand)?\s)\w+\s+(?:(?!-)\S+\s+)?)*-c(?:ommand)?\s+/i
  const rest = text.slice(start.length)
  const script = options.test(rest) ? rest.replace(options, '').trim() : undefined
  const quoted = /^"(.*)"$|^'(.*)'$/s.exec(script ?? '')
  return quoted?.[1]?.replace(/\\"/g, '"') ?? quoted?.[2]?.replace(/''/g, "'") ?? script
}

const windowsShell = /^\s*cmd(?:\.exe)?\s+(?:\/[a-z]\s+)*\/c\s+"?(.*?)"?$/is

const changeFolder = /^cd\s+("[^"]*"|'[^']*'|[^\s;&|]+)\s*(?:&&|;|\n)\s*(?=\S)/
const settings =
  /^(?:set\s+-\w+\s*(?:&&|;|\n)\s*|export\s+\w+=\S*\s*(?:&&|;|\n)\s*|\w+=(?:"[^"]*"|'[^']*'|[^\s;&|]*)\s+)(?=\S)/

/** A value may be the output of a command that matters too. */
const keepIfItRuns = (setting: string) => (/\$\(|`/.test(setting) ? setting : '')

export type UnwrappedCommand = {
  text: string
  /** Where it runs, when the line says so itself. */
  folder?: string
}

/** The command that matters in a line, without the shells, folders and settings around it. */
export function unwrapCommand(line: string): UnwrappedCommand {
  let text = line.replace(/\r\n/g, '\n').trim()
  let folder: string | undefined
  for (let round = 0; round < 4; round++) {
    const inner = shellScript(text) ?? powerShellScript(text) ?? windowsShell.exec(text)?.[1]
    const change = changeFolder.exec(text)
    if (change) folder = change[1]!.replace(/^(["'])(.*)\1$/, '$2')
    const next = (inner ?? text.replace(changeFolder, '').replace(settings, keepIfItRuns)).trim()
    if (next === text || next === '') break
    text = next
  }
  return { text, ...(folder && { folder }) }
}

/** What a row shows as the command. */
export function commandDisplayText(line: string): string {
  const { text } = unwrapCommand(line)
  // Nobody reads a command for where its errors go.
  const core = text.replace(/(?:\s+2>&1|\s+2>\s*\/dev\/null|\s*\|\|\s*true|\s*;)+$/, '').trim()
  return core || text || '(command)'
}
