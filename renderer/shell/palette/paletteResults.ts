/*
 * Defines the scopes of the palette and the shapes of its results, which the ranking, the scope
 * bar and the opening of results share. The list of scopes is the source for the scope type, and
 * the categories are the same list without 'all'. Each result carries a key and a score next to
 * the data of its kind, and `kind` tells which data that is.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import type { ProjectTreeEntry } from '../../contracts/records/projects/projectFile.ts'
import type { ConversationSearchEntry } from '../../contracts/records/threads/conversationSearch.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { type Message, msg } from '../../frame/text/t.ts'
import type { NamedSectionId } from '../../settings/sections.ts'
import type { CommandRegistryEntry } from '../commands/command.ts'
import type { ConversationSearchSource } from '../find/useSearchMatchTargetStore.ts'

/**
 * The kinds of results to which the user can limit a search in the command palette, in the order of their
 * buttons.
 */
export const PALETTE_SCOPES = [
  'all',
  'threads',
  'messages',
  'commands',
  'settings',
  'files',
  'actions',
] as const
/**
 * A scope added to the list makes the records of labels and icons fail to compile until they have
 * an entry for it. `PALETTE_SECTION_CAPS` is an array and gives no such error.
 */
export type PaletteScope = (typeof PALETTE_SCOPES)[number]
export type PaletteCategory = Exclude<PaletteScope, 'all'>

/**
 * `msg` only holds the text. The scope bar passes it to `t` when it renders.
 */
export const SCOPE_LABELS: Record<PaletteScope, Message> = {
  all: msg('All'),
  threads: msg('Threads'),
  messages: msg('Messages'),
  commands: msg('Commands'),
  settings: msg('Settings'),
  files: msg('Files'),
  actions: msg('Actions'),
}

/**
 * Applies when the search is limited to one category. A search of everything uses the smaller caps
 * per section.
 */
export const CATEGORY_RESULT_LIMIT = 200

export const scopeCovers = (scope: PaletteScope, category: PaletteCategory) =>
  scope === 'all' || scope === category

export type ConversationSearchHit = ConversationSearchEntry & {
  /**
   * Includes the source, so equal thread and item ids on two hosts still give different keys.
   */
  key: string
  source: ConversationSearchSource
  /** The paired host's label. Empty for this machine. */
  sourceLabel: string
}

export type PaletteResult = { key: string; score: number } & (
  | { kind: 'thread'; thread: Thread; project: Project }
  | { kind: 'message'; hit: ConversationSearchHit }
  | { kind: 'command' | 'action'; command: CommandRegistryEntry; title: string; subtitle: string }
  | { kind: 'setting'; section: NamedSectionId; anchor: string; title: string; snippet?: string | undefined }
  | { kind: 'file'; entry: ProjectTreeEntry }
  | { kind: 'more'; category: PaletteCategory }
)

/**
 * For example, `PaletteResultOf<'thread'>` has `thread` and `project` without a check of `kind`.
 */
export type PaletteResultOf<Kind extends PaletteResult['kind']> = PaletteResult & { kind: Kind }

/** `total` includes the results that were cut off. */
export type PaletteSection = { category: PaletteCategory; results: PaletteResult[]; total: number }
