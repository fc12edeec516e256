import { pathBaseName } from '../../../../runtime/values/fileTypes.ts'
import { isAbsolutePath } from '../../../../frame/util/paths.ts'
import { labelSummary, searchSummary, viewSummary, type CommandSummary } from './commandSummary.ts'
import { fileView, type FileView } from './fileView.ts'
import { packageManagerSummary } from './packageManagerSummary.ts'
import { powerShellReadSummary } from './powershell/powerShellReadSummary.ts'
import {
  findCommandSearch,
  grepCommandSearch,
  grepSingleFileOperand,
  listedFolder,
} from './searchCommands.ts'
import { parseShellLine } from './parseShellLine.ts'
import { shownCommand } from './shownCommand.ts'
import { unwrapCommand } from './unwrapCommand.ts'

/**
 * Describes a shell command, if it only reads something or is known by name. Returns undefined for all
 * others, because they are shown as they are. Also returns undefined for lines that do more than one thing,
 * unless they only call git.
 */
export function summarizeShellCommand(line: string): CommandSummary | undefined {
  const { text, folder } = unwrapCommand(line)
  return powerShellView(text) ?? windowsView(text) ?? shownSummary(text, folder) ?? gitSummary(text, folder)
}

function powerShellView(script: string): CommandSummary | undefined {
  if (!/\b(?:get-content|gc)\b/i.test(script)) return undefined
  const read = powerShellReadSummary(script)
  if (!read) return undefined
  const { path, lines, aggregateLabel } = read
  return aggregateLabel
    ? viewSummary(aggregateLabel)
    : viewSummary(lines ? path : pathBaseName(path), { path, ...(lines && { lines }) })
}

/**
 * Summarizes the command `type`, which prints a file on Windows. On other systems it explains a command, so
 * it is ignored unless its argument looks like a file.
 */
function windowsView(text: string): CommandSummary | undefined {
  const file = /^type\s+(\S+|"[^"]+"|'[^']+')$/i.exec(text)?.[1]?.replace(/^["']|["']$/g, '')
  return file && /[./\\]/.test(file) ? viewSummary(pathBaseName(file), { path: file }) : undefined
}

function shownSummary(text: string, folder: string | undefined): CommandSummary | undefined {
  const shown = shownCommand(text)
  if (!shown) return undefined
  const { words, settings, filters } = shown
  const wholeFile = grepSingleFileOperand(words)
  const view = wholeFile ? { paths: [wholeFile] } : fileView(words, filters)
  if (view) return viewOf(view, folder)

  const grep = grepCommandSearch(words)
  if (grep) {
    const { patterns, scopes } = grep
    return searchSummary(patterns[0]!, scopes.length === 1 ? scopes[0] : undefined, patterns.length - 1)
  }
  const find = findCommandSearch(words)
  if (find) return find.pattern ? searchSummary(find.pattern) : labelSummary('search', 'search', find.scope)
  const listed = listedFolder(words)
  return listed ? labelSummary('list', 'list', listed) : packageManagerSummary(words, { settings, folder })
}

function viewOf({ paths, lines }: FileView, folder: string | undefined): CommandSummary {
  const [path] = paths
  if (!path || paths.length > 1) return viewSummary(paths.map(pathBaseName).join(', '))
  const isInFolder = folder && !isAbsolutePath(path) && !path.startsWith('~')
  return viewSummary(lines ? path : pathBaseName(path), {
    path: isInFolder ? `${folder}/${path}` : path,
    ...(lines && { lines }),
  })
}

function gitSummary(text: string, folder: string | undefined): CommandSummary | undefined {
  // A long summary gets shortened, which could hide another command at its end. So only summarize a line if
  // all of it is git.
  const isGitAlone = parseShellLine(text).commands.every(({ words }) => words[0] === 'git')
  return isGitAlone && text ? labelSummary('git', 'git', text, folder) : undefined
}
