/*
 * Chooses an icon from the words of a title alone. A reference to a skill wins, then a counted
 * summary, then the first matching beginning, and 'plan' is left for everything else.
 */
import { skillNameFromPath } from './toolArguments.ts'
import { largestCountedGroup } from './countedWords.ts'
import type { ToolIcon } from './toolTitle.ts'

/**
 * The first match wins, so the narrower beginnings come first: "searching the web" has to stand
 * before "searching", or it would get the 'search' icon.
 */
const beginnings: readonly [RegExp, ToolIcon][] = [
  [/^(?:viewing|reading|read )/, 'file'],
  [/^(?:finding files|listing)/, 'list'],
  [/^searching the web/, 'web'],
  [/^(?:searching|grep)/, 'search'],
  [/^(?:downloading|download )/, 'download'],
  [/^(?:web search|fetch)/, 'web'],
  [/^(?:editing|writing|patching)/, 'edit'],
  [/^(?:creating|adding file)/, 'create'],
  [/^(?:deleting|removing)/, 'delete'],
  [/^(?:running|executing|shell)/, 'terminal'],
]

/** Returns the icon for a title in an agent's own words. */
export function titleIcon(title: string): ToolIcon {
  const text = title.trim().toLowerCase()
  // Checked first, because a title such as "Read skills/pdf/SKILL.md" would otherwise get the icon
  // of an ordinary file.
  if (skillNameFromPath(title)) return 'skill'
  return summaryIconCategory(title) ?? beginnings.find(([beginning]) => beginning.test(text))?.[1] ?? 'plan'
}

/**
 * Decides between equal counts: "2 reads, 2 edits" gives 'edit'. An icon that `wordIcons` can
 * return has to be listed here, or it could never be chosen.
 */
const iconOrder: readonly ToolIcon[] = [
  'edit',
  'create',
  'delete',
  'terminal',
  'search',
  'web',
  'list',
  'file',
]
const wordIcons: readonly [RegExp, ToolIcon][] = [
  [/^(?:views?|viewed|reads?|files?)$/, 'file'],
  [/^lists?|listed$/, 'list'],
  [/^(?:search(?:es|ed)?|finds?|found|grep(?:s|ped)?)$/, 'search'],
  [/^fetch(?:es|ed)?$/, 'web'],
  [/^(?:edits?|edited|changes?|changed|writes?|wrote|patch(?:es|ed)?)$/, 'edit'],
  [/^creat(?:es?|ed)$/, 'create'],
  [/^delet(?:es?|ed)$/, 'delete'],
  [/^(?:runs?|ran|commands?|executions?|executed)$/, 'terminal'],
]

/** Returns the icon for the highest count in a title such as "3 reads, 2 edits". */
export function summaryIconCategory(text: string): ToolIcon | undefined {
  // Undefined if a part of the title is not a number followed by a known word, so `titleIcon` can
  // go on to the beginnings.
  return largestCountedGroup(text, (word) => wordIcons.find(([words]) => words.test(word))?.[1], iconOrder)
}
