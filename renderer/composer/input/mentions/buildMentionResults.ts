/*
 * Merges plugins, MCP servers, crew members, threads and files into the one ordered list that "@"
 * shows. The typed text is trimmed and lowercased, then compared with the start of names, while
 * files are taken as they come, because their search has already happened. Threads are ranked
 * separately and then split into those above and those below the files. An empty query matches
 * every name, so it lists all plugins, servers and crew members, but only a few threads.
 */
import type { ReactNode } from 'react'
import type { SlashCommandEntry } from '../../../contracts/records/agents/capabilities.ts'
import { threadMentionLabel } from '../../../runtime/values/segments.ts'

type Named = { id: string; name: string; searchAliases?: readonly string[]; detail?: string }

export type McpMention = Named & { icon?: ReactNode; enabled: boolean }
export type PluginMention = Named & { command: SlashCommandEntry; enablesMcpServerIds?: readonly string[] }
export type CrewMention = { label: string; detail?: string }
export type ThreadMention = {
  threadId: string
  title: string
  updatedAt: string
  projectName?: string
  environmentName?: string
  worktreeName?: string
}

/** Everything that "@" offers besides files. */
export type MentionCandidates = {
  pluginMentions?: readonly PluginMention[]
  mcpMentions?: readonly McpMention[]
  crewMentions?: readonly CrewMention[]
  threadMentions?: readonly ThreadMention[]
}

export type FileMention = { type: 'file' | 'directory'; path: string; name: string }

/**
 * What `path` holds depends on the type: the id of a plugin, server or thread, the label of a crew
 * member, or the path of a file. Together with `type`, it identifies a result.
 */
export type MentionResult = { path: string; name: string; detail?: string } & (
  | { type: 'plugin'; command: SlashCommandEntry; enablesMcpServerIds?: readonly string[] }
  | { type: 'mcp'; icon?: ReactNode; enabled: boolean }
  | { type: 'crew' | 'thread' | 'file' | 'directory' }
)

const RECENT_THREADS = 3
const MATCHING_THREADS = 5

export function buildMentionResults(
  files: readonly FileMention[],
  typed: string,
  { pluginMentions = [], mcpMentions = [], crewMentions = [], threadMentions = [] }: MentionCandidates,
): MentionResult[] {
  const query = typed.trim().toLowerCase()
  const begins = (name: string) => name.toLowerCase().startsWith(query)
  // The detail is the parent folder: "src/cart/cart.ts" gives "src/cart", and so does
  // "src/cart/cart.ts/". For "cart.ts" it is empty.
  const found: MentionResult[] = files.map((file) => ({
    ...file,
    detail: file.path.replace(/[/\\]?[^/\\]+[/\\]?$/, ''),
  }))
  const threads = matchingThreads(threadMentions, query).map(threadResult)
  // If the query matches the start of a file name, that file comes before threads that only contain the word
  // in their title.
  const isFileName = files.some(({ name }) => begins(name))
  // With the query "cart" and a file "cart.ts", a thread named "Fix cart" goes below the files,
  // but "Cart totals" stays above. A query such as "cart.ts" moves all threads below.
  const isBelowFiles = ({ name }: MentionResult) => asksForFile(typed) || (isFileName && !begins(name))
  const isNamed = ({ name, searchAliases = [] }: Named) => begins(name) || searchAliases.some(begins)
  return [
    ...pluginMentions
      .filter(isNamed)
      .map(({ id, ...plugin }) => ({ ...plugin, type: 'plugin' as const, path: id })),
    ...mcpMentions
      .filter(isNamed)
      .map(({ id, ...server }) => ({ ...server, type: 'mcp' as const, path: id })),
    ...crewMentions
      .filter(({ label }) => begins(label))
      .map(({ label, detail }) => ({ type: 'crew' as const, path: label, name: label, detail })),
    ...threads.filter((thread) => !isBelowFiles(thread)),
    ...found,
    ...threads.filter(isBelowFiles),
  ]
}

/** Whether the query can only be a file, such as "@cart.ts". */
export const asksForFile = (query: string): boolean => /[./\\]/.test(query)

function matchingThreads(threads: readonly ThreadMention[], query: string): ThreadMention[] {
  // Takes the first threads as given, so the caller has to pass them in order of relevance. With a
  // query, that order still decides between equal ranks, because the sort is stable.
  if (!query) return threads.slice(0, RECENT_THREADS)
  return threads
    .map((thread) => ({ thread, rank: threadRank(thread, query) }))
    .filter(({ rank }) => rank !== -1)
    .toSorted((a, b) => a.rank - b.rank)
    .slice(0, MATCHING_THREADS)
    .map(({ thread }) => thread)
}

/**
 * Ranks a thread in the results of an "@" search. Only the start of a word can match. Otherwise, a single
 * letter would match almost every thread, and threads are listed before files.
 */
function threadRank({ title, threadId, worktreeName = '' }: ThreadMention, query: string): number {
  // The rank is the index of the first condition that holds, or -1 if none does. For "cart", the
  // title "Cart totals" gets 0, "Fix cart" 1, and a worktree "cart-fix" 2. Ids need four typed
  // characters, because shorter queries would match them by chance.
  const name = title.toLowerCase()
  const id = threadId.toLowerCase()
  return [
    name.startsWith(query),
    name.includes(` ${query}`),
    worktreeName.toLowerCase().startsWith(query),
    query.length >= 4 && (id.startsWith(query) || id.slice(-8).startsWith(query)),
  ].indexOf(true)
}

function threadResult(thread: ThreadMention): MentionResult {
  const { threadId, projectName, environmentName, worktreeName } = thread
  // Without a worktree, the last eight characters of the id tell threads with equal titles apart.
  // The search accepts the same characters.
  const detail = [projectName, environmentName, worktreeName || threadId.slice(-8)]
    .filter(Boolean)
    .join(' · ')
  return { type: 'thread', path: threadId, name: threadMentionLabel(thread), detail }
}
