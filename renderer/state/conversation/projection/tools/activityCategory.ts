/*
 * Assigns a step to one category, from the most definite evidence to the weakest. The item type
 * decides first, then the tool payload: sub-agent or shell, MCP, reported kind, and finally the
 * wording of the name. The small lookup functions at the end each handle one form of name and can
 * be used alone. A step that nothing recognizes becomes 'other'.
 */
import { trimmedText } from '../../items/payload.ts'
import { isSubAgentToolCall, parseMcpToolName } from '../../items/toolCalls.ts'
import type { RuntimeItem } from '../../items/types.ts'
import { toolPayloadOf } from '../itemPayload.ts'
import { commandSummaryOf } from '../shell/commandSummaryOf.ts'
import { largestCountedGroup } from './countedWords.ts'

/** The kinds of steps, the most important first. The order decides between kinds that occur equally often. */
export const ACTIVITY_CATEGORIES = [
  'edited',
  'executed',
  'searched',
  'viewed',
  'mcp',
  'thought',
  'other',
] as const
export type ActivityCategory = (typeof ACTIVITY_CATEGORIES)[number]

/**
 * Kinds that are absent here, such as "think" or "other", say too little, so the tool's name
 * decides for them.
 */
const categoryOfKind: Readonly<Record<string, ActivityCategory>> = {
  read: 'viewed',
  search: 'searched',
  fetch: 'searched',
  edit: 'edited',
  delete: 'edited',
  move: 'edited',
  execute: 'executed',
}

/** Returns the category of a step, for the summary of a run of steps. */
export function activityCategory(item: RuntimeItem): ActivityCategory {
  // These types settle the category without a look at tool data. Other types continue with the
  // payload below.
  switch (item.type) {
    case 'reasoning':
      return 'thought'
    case 'image_view':
      return 'viewed'
    case 'file_change':
      return 'edited'
    case 'web_search':
      return 'searched'
    case 'command_execution':
      return commandCategory(item)
  }
  const payload = toolPayloadOf(item)
  if (!payload) return 'other'
  const name = trimmedText(payload.name) ?? ''
  // Stands before the check of the kind, so a shell or sub-agent counts as executed whatever kind
  // it reports.
  if (isSubAgentToolCall(payload) || isShellTool(name)) return 'executed'
  // Also precedes the kind: `mcp__docs__read` with the kind "read" counts as 'mcp', not as
  // 'viewed'.
  if (parseMcpToolName(payload)) return 'mcp'
  const byKind = categoryOfKind[trimmedText(payload.kind)?.toLowerCase() ?? '']
  if (byKind) return byKind
  // A counted title comes first: "3 reads, 2 edits" gives 'viewed', because 3 is more than 2. A
  // name of another form gives undefined and goes to the table of exact names.
  const byName = summaryTextCategory(name) ?? toolNameCategory(name)
  return byName === 'other' ? titlePrefixCategory(name) : byName
}

/**
 * A command without a summary, or with a kind not named here, counts as executed. Listing files
 * counts as searching.
 */
function commandCategory(item: RuntimeItem): ActivityCategory {
  const kind = commandSummaryOf(item.payload)?.kind
  return kind === 'view' ? 'viewed' : kind === 'search' || kind === 'list' ? 'searched' : 'executed'
}

/**
 * Turns the lists around into a map from tool name to category, so "Grep" leads to 'searched'. The
 * names are split at spaces and are case-sensitive.
 */
const toolNames: Readonly<Record<string, ActivityCategory>> = Object.fromEntries(
  Object.entries({
    viewed: 'Read NotebookRead',
    searched: 'Grep Glob LS List WebSearch WebFetch ToolSearch',
    edited: 'Edit Write MultiEdit NotebookEdit Patch ApplyPatch apply_patch',
    executed: 'Bash BashOutput KillBash KillShell',
  } satisfies Partial<Record<ActivityCategory, string>>).flatMap(([category, names]) =>
    names.split(' ').map((name) => [name, category as ActivityCategory]),
  ),
)

export function toolNameCategory(name: string): ActivityCategory {
  // The own-property check keeps a tool named `constructor` from finding a member that the object
  // inherits.
  return Object.hasOwn(toolNames, name) ? toolNames[name]! : 'other'
}

/** Whether agents use this name for a shell. */
export function isShellTool(name: string): boolean {
  return /^(?:bash|shell|terminal|local_shell|exec(?:_command)?|run_(?:shell_|terminal_)?command|run_terminal_cmd)$/i.test(
    name,
  )
}

/**
 * The patterns are in lower case, because `titlePrefixCategory` lowers the title first. The space
 * after "read" keeps "readme" from matching.
 */
const prefixes: readonly [RegExp, ActivityCategory][] = [
  [/^(?:viewing|reading|read )/, 'viewed'],
  [/^(?:searching|finding|grep|listing|fetch)/, 'searched'],
  [/^(?:editing|writing|patching|creating|deleting|removing)/, 'edited'],
  [/^(?:running|executing|shell)/, 'executed'],
]

export function titlePrefixCategory(title: string): ActivityCategory {
  const text = title.trim().toLowerCase()
  return prefixes.find(([prefix]) => prefix.test(text))?.[1] ?? 'other'
}

/**
 * Each pattern has to match the whole word. `largestCountedGroup` passes the words in lower case.
 */
const wordCategories: readonly [RegExp, ActivityCategory][] = [
  [/^(?:views?|viewed|reads?|files?)$/, 'viewed'],
  [/^(?:search(?:es|ed)?|finds?|found|lists?|listed|fetch(?:es|ed)?|grep(?:s|ped)?)$/, 'searched'],
  [
    /^(?:edits?|edited|changes?|changed|writes?|wrote|creates?|created|deletes?|deleted|patch(?:es|ed)?)$/,
    'edited',
  ],
  [/^(?:runs?|ran|commands?|executions?|executed)$/, 'executed'],
  [/^(?:thoughts?|thinks?)$/, 'thought'],
]

/** Returns the category with the highest count in a title such as "3 reads, 2 edits". */
export function summaryTextCategory(text: string): ActivityCategory | undefined {
  const ofWord = (word: string) => wordCategories.find(([words]) => words.test(word))?.[1]
  return largestCountedGroup(text, ofWord, ACTIVITY_CATEGORIES)
}
