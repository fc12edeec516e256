import { commandName } from './parseShellLine.ts'

export type FileLines = { path?: string; lines: string }

/** Parses commands such as `sed -n 5,10p file`. */
export function sedPrintRange(words: readonly string[]): FileLines | undefined {
  if (!['sed', 'gsed'].includes(commandName(words))) return undefined
  let script: string | undefined
  let path: string | undefined
  for (let index = 1; index < words.length; index++) {
    const word = words[index]!
    if (word === '-e') script = words[++index]
    else if (word === '--' || (word.startsWith('-') && word !== '-')) continue
    else if (script === undefined) script = word
    else if (path === undefined) path = word
    else return undefined // With several files, the lines are counted across all of them.
  }
  const range = /^(\d+)(?:,(\d+))?p$/.exec(script?.trim() ?? '')
  if (!range || path === '-') return undefined
  const [, start, end] = range
  return { lines: end ? `${start}-${end}` : start!, ...(path && { path }) }
}

/** Parses commands such as `head -20 file`. */
export function headLineRange(words: readonly string[]): FileLines | undefined {
  if (!['head', 'ghead'].includes(commandName(words))) return undefined
  let count = 10
  let path: string | undefined
  for (let index = 1; index < words.length; index++) {
    const word = words[index]!
    const inline = /^(?:-n?|--lines=)(\d+)$/.exec(word)?.[1]
    if (word === '--') path = words[++index]
    else if (inline) count = Number(inline)
    else if (word === '-n' || word === '--lines') {
      count = Number(words[++index] ?? NaN)
      if (!Number.isInteger(count)) return undefined
    } else if (/^(?:-c|--bytes(?:=|$))/.test(word)) return undefined
    else if (word.startsWith('-') || /^\d*>/.test(word)) continue
    else if (path === undefined) path = word
    else return undefined // With several files, the first lines of each are printed.
  }
  if (count <= 0) return undefined
  return { lines: count === 1 ? '1' : `1-${count}`, ...(path && { path }) }
}

/** Parses commands such as `tail -n +20 file`. Lines counted from the end have no known numbers. */
export function tailLineRange(words: readonly string[]): FileLines | undefined {
  if (!['tail', 'gtail'].includes(commandName(words))) return undefined
  const start = /(?:^| )(?:-n ?|--lines[= ])?\+(\d+)(?: |$)/.exec(words.slice(1).join(' '))?.[1]
  const path = words.slice(1).findLast((word) => !/^[-+]/.test(word) && !/^\d+$/.test(word))
  return start ? { lines: start, ...(path && { path }) } : undefined
}
