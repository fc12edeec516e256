/*
 * Works out from the words of one command what a text search, a file search or a listing looks at.
 * Each exported function checks the command's name itself and returns undefined for a command that
 * it doesn't handle, so a caller can try them in turn. Calls of rg with --files are kept apart by
 * listsFiles: the text search refuses them and listedFolder accepts them.
 */
import { commandName } from './parseShellLine.ts'

/**
 * Flags that take the next word as their value. If A were missing here, the 3 in `grep -A 3 needle
 * src` would become the pattern, and needle a scope.
 */
const grepValueFlags =
  'A B C m D d include exclude exclude-dir exclude-from max-count context after-context before-context'
const valueFlagsOf: Readonly<Record<string, ReadonlySet<string>>> = Object.fromEntries(
  Object.entries({
    grep: grepValueFlags,
    egrep: grepValueFlags,
    fgrep: grepValueFlags,
    ggrep: grepValueFlags,
    zgrep: grepValueFlags,
    rg: 'A B C g t T m j M d r E glob iglob type type-not max-count max-depth max-columns threads sort sortr context after-context before-context encoding replace',
    ag: 'A B C G m p depth ignore ignore-dir max-count file-search-regex context',
    ack: 'A B C m type ignore-dir max-count context',
  }).map(([name, flags]) => [name, new Set(flags.split(' '))]),
)

export type GrepSearch = { patterns: string[]; scopes: string[] }

/** Returns what `grep` or a similar command searches for, and where. */
export function grepCommandSearch(words: readonly string[]): GrepSearch | undefined {
  // Dropping the first word makes grep the command name, so the table lookup below works.
  if (commandName(words) === 'git' && words[1] === 'grep') return grepCommandSearch(words.slice(1))
  const valueFlags = valueFlagsOf[commandName(words)]
  if (!valueFlags || listsFiles(words)) return undefined
  const patterns: string[] = []
  const scopes: string[] = []
  const addPattern = (pattern: string | undefined) => {
    if (pattern !== undefined) patterns.push(pattern)
  }
  for (let index = 1; index < words.length; index++) {
    const word = words[index]!
    if (word === '--') {
      // After -- no word is a flag. The next word is the pattern only if a flag such as -e hasn't
      // given one already, and stepping over it here keeps it out of the scopes.
      if (patterns.length === 0) addPattern(words[++index])
      scopes.push(...words.slice(index + 1))
      break
    }
    const inline = /^--(?:regexp|file)=(.*)$/s.exec(word)?.[1]
    // Of combined flags such as -rne, only the last one can take the next word.
    const flag = /^--([\w-]+)$/.exec(word)?.[1] ?? /^-\w*([A-Za-z])$/.exec(word)?.[1]
    if (inline !== undefined) addPattern(inline)
    else if (flag && ['e', 'f', 'regexp', 'file'].includes(flag)) addPattern(words[++index])
    else if (flag && valueFlags.has(flag)) index++
    else if (word.startsWith('-') && word !== '-') continue
    else if (patterns.length === 0) addPattern(word)
    else scopes.push(word)
  }
  return patterns.length > 0 ? { patterns, scopes } : undefined
}

/** Returns the file that a search prints completely, as in `grep -n "" file`. */
export function grepSingleFileOperand(words: readonly string[]): string | undefined {
  const search = grepCommandSearch(words)
  // Accepts an empty pattern, ^, $, .*, ^.* and ^.*$, which match on every line. The first pattern
  // exists, because grepCommandSearch returns undefined instead of an empty list.
  const takesAll = search && /^(?:\^|\$|\.\*|\^\.\*\$?)?$/.test(search.patterns[0]!)
  return takesAll && search.scopes.length === 1 ? search.scopes[0] : undefined
}

const findPatternFlag = /^-(?:i?name|path|regex)$/
const findValueFlags = ['-maxdepth', '-mindepth', '-type', '-perm', '-mtime', '-size']
/** Flags that make `find` do something with its results. */
const findActions = /^-(?:exec|execdir|ok|okdir|delete|fprint|fprintf|fls)$/

/** Returns where `find` searches, and the pattern for names. */
export function findCommandSearch(
  words: readonly string[],
): { scope: string; pattern: string | undefined } | undefined {
  if (!['find', 'gfind'].includes(commandName(words)) || words.some((word) => findActions.test(word))) {
    return undefined
  }
  const scopes: string[] = []
  let pattern: string | undefined
  for (let index = 1; index < words.length; index++) {
    const word = words[index]!
    if (/^(?:-not|!)$/.test(word) && findPatternFlag.test(words[index + 1] ?? '')) index += 2
    else if (findPatternFlag.test(word)) pattern = words[++index]
    else if (findValueFlags.includes(word)) index++
    else if (!/^[-!]|^[()]$/.test(word)) scopes.push(word)
  }
  // Without a folder, as in `find -name x`, there is no result, even if a pattern was found.
  return scopes.length > 0 ? { scope: scopes.join(' '), pattern } : undefined
}

const listers: ReadonlySet<string> = new Set('ls dir tree eza exa lsd'.split(' '))

export function listedFolder(words: readonly string[]): string | undefined {
  if (!listers.has(commandName(words)) && !listsFiles(words)) return undefined
  // Drops the command's name, the flags and the values of the few flags listed here, so `ls -I
  // dist src` leaves src.
  const targets = words.filter((word, index) => {
    const isValue = /^(?:-[LIPg]|--glob|--ignore)$/.test(words[index - 1] ?? '')
    return index > 0 && !word.startsWith('-') && !isValue
  })
  return targets.join(' ') || '.'
}

/** `rg --files` lists files instead of searching for text. */
const listsFiles = (words: readonly string[]) => commandName(words) === 'rg' && words.includes('--files')
