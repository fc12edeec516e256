import { useMemo, useState } from 'react'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { projectsById } from '../../state/selectors/records.ts'
import { buildWhenClauseContext } from '../commands/buildWhenClauseContext.ts'
import { type CommandRegistryEntry, isCommandEnabled } from '../commands/command.ts'
import { listCommands } from '../commands/listCommands.ts'
import { prepareSearchQuery, scoreFileEntry } from '../search/searchMatching.ts'
import { buildPaletteSections, rankPaletteCommands, rankPaletteThreads } from './paletteRanking.ts'
import { type PaletteScope, scopeCovers } from './paletteResults.ts'
import { searchPaletteSettings } from './searchPaletteSettings.ts'
import { useConversationSearchResults } from './useConversationSearchResults.ts'
import { readFilePlace, readsAsFile, useFileSearchResults } from './useFileSearchResults.ts'
import { usePaletteFileScope } from './usePaletteFileScope.ts'
import { usePaletteStore } from './usePaletteStore.ts'

/**
 * The search score of a match in a message: lower than a match in a title, and higher than one in a less
 * important field.
 */
const MESSAGE_SCORE = 100

/** The search score of the file itself, so that it is listed above results that only mention it. */
const FILE_SCORE = 1000

const PHONE_HIDDEN_PALETTE_COMMANDS = new Set([
  'sidebar.toggle',
  'thread.new.panel',
  // Phones don't offer this command, because it renames the thread in the list of threads, which is a
  // separate page there.
  'thread.rename',
  'thread.next',
  'thread.previous',
  'thread.recent.next',
  'thread.recent.previous',
  'terminal.toggle',
  'pane.close',
  'tab.next',
  'tab.previous',
  'browser.focus-address-bar',
  'browser.tab.new',
  'editor.save',
  'editor.close',
])

export type PaletteSearch = ReturnType<typeof usePaletteSearch>

/**
 * Returns the command palette's results for a query. `scope` limits the search to one kind of result, such as
 * files.
 */
export function usePaletteSearch(text: string, scope: PaletteScope) {
  const [origin] = useState(() => usePaletteStore.getState().originTarget)
  const query = useMemo(() => prepareSearchQuery(text), [text])
  const fileQuery = useMemo(() => prepareSearchQuery(readFilePlace(text).path), [text])
  const meansFile = readsAsFile(text)
  const threads = useAppStore((state) => state.threads)
  const projects = useAppStore((state) => state.projects)
  const rankedThreads = useMemo(
    () => (scopeCovers(scope, 'threads') ? rankPaletteThreads(threads, projectsById(projects), query) : []),
    [scope, threads, projects, query],
  )
  const fileScope = usePaletteFileScope(origin)
  const files = useFileSearchResults(fileScope, text, scopeCovers(scope, 'files'))
  const messages = useConversationSearchResults(text, scopeCovers(scope, 'messages'))
  const commands = listOfferedCommands(origin)
  const sections = buildPaletteSections(scope, {
    threads: rankedThreads,
    messages: messages.entries.map((hit) => ({
      kind: 'message',
      key: `message:${hit.key}`,
      // If the query is a path, the user wants the file itself. So list messages last, because they often
      // only mention it.
      score: meansFile ? 0 : MESSAGE_SCORE,
      hit,
    })),
    commands: rankPaletteCommands(commands, query, 'command'),
    actions: rankPaletteCommands(commands, query, 'action'),
    settings: searchPaletteSettings(text, scope),
    files: files.entries.map((entry) => ({
      kind: 'file',
      key: `file:${entry.path}`,
      score: meansFile && isSameFile(entry.path, text) ? FILE_SCORE : (scoreFileEntry(entry, fileQuery) ?? 0),
      entry,
    })),
  })
  return { scope, query, sections, fileScope, files, messages, awaitsFile: meansFile && files.loading }
}

/**
 * Whether the query means this file. The query may be only the end of the file's path, or a longer path that
 * ends with it, such as an absolute one.
 */
function isSameFile(path: string, query: string): boolean {
  const wanted = `/${readFilePlace(query).path.replaceAll('\\', '/')}`
  return `/${path}`.endsWith(wanted) || wanted.endsWith(`/${path}`)
}

function listOfferedCommands(origin: Element | null): CommandRegistryEntry[] {
  const context = buildWhenClauseContext(origin)
  const isHidden = (id: string) =>
    isCompactLayout() &&
    (PHONE_HIDDEN_PALETTE_COMMANDS.has(id) || (id === 'project.add' && isRemoteHttpWebsocketTransport()))
  return listCommands().filter((command) => !isHidden(command.id) && isCommandEnabled(command, context))
}
