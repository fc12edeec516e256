/*
 * Turns a runtime item into the model of its row: icon, title, failure, note, line counts and
 * details. activityRowModel chooses a builder by the item's type and then shortens the titles of
 * terminal rows. The builders compute the cheap fields at once and leave the formatting of bodies
 * and sections to the `details` closure. `hasDetails` is therefore derived separately from the
 * same payload and must agree with what `details` returns. The failure checks are shared, and they
 * also decide whether an edit shows its diff or its error.
 */
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { formatDurationSeconds } from '../../../frame/controls/formatDurationSeconds.ts'
import { colon } from '../../../frame/text/colon.ts'
import { showHidden } from '../../../frame/text/showHidden.ts'
import { t } from '../../../frame/text/t.ts'
import { cleanTerminalText } from '../../../state/conversation/projection/cleanTerminalText.ts'
import { addedFileContentFromPatch } from '../../../state/conversation/projection/diffs/applyPatch.ts'
import { editDiffText } from '../../../state/conversation/projection/diffs/editDiffText.ts'
import { editLineStats, type LineStats } from '../../../state/conversation/projection/diffs/lineStats.ts'
import { readToolFileContent } from '../../../state/conversation/projection/diffs/readToolFileContent.ts'
import { isToolLikeItem } from '../../../state/conversation/projection/itemPlaces.ts'
import type { CommandSummary } from '../../../state/conversation/projection/shell/commandSummary.ts'
import { commandSummaryOf } from '../../../state/conversation/projection/shell/commandSummaryOf.ts'
import { commandTitleLabels } from '../../../state/conversation/projection/shell/commandTitleLabels.ts'
import {
  renderCommandTitle,
  viewPrefix,
} from '../../../state/conversation/projection/shell/renderCommandTitle.ts'
import { splitFolder } from '../../../state/conversation/projection/shell/unwrapCommand.ts'
import { activityCategory } from '../../../state/conversation/projection/tools/activityCategory.ts'
import { editedPath } from '../../../state/conversation/projection/tools/editedPath.ts'
import { isFileEditToolCall } from '../../../state/conversation/projection/tools/fileEdits.ts'
import { runTitle } from '../../../state/conversation/projection/tools/knownToolTitle.ts'
import { toolCallTitle } from '../../../state/conversation/projection/tools/toolCallTitle.ts'
import {
  labelledTitle,
  pathTitle,
  type ToolIcon,
  type ToolTitle,
} from '../../../state/conversation/projection/tools/toolTitle.ts'
import { argumentsOf, firstText, trimmedText } from '../../../state/conversation/items/payload.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { toProjectRelativeLabel } from '../../chatPaths.ts'
import { languageOfPath, readableValue, toolResultText } from './readableValue.ts'

export type ToolDetailSection = { label: string; text: string; renderAsMarkdown?: boolean }
/**
 * diffBody sets `oldText` and `newText` together or not at all.
 */
export type DiffBody = {
  kind: 'diff'
  diffText: string
  filePath: string
  oldText?: string
  newText?: string
}

export type RowBody =
  | DiffBody
  | { kind: 'text'; text: string; language: string }
  /** Content that must be read from a file of the project. */
  | { kind: 'file'; path: string }

/** A step of an agent: a line, and what opens below it. */
export type CompactRowModel = ToolTitle & {
  isFailed: boolean
  diffSummary?: LineStats
  /** Shown after the title: an exit code, a duration, a count. */
  note?: string
  /**
   * Decides whether the row can be opened. It is computed without `details`, so a new source of
   * content there needs a matching condition here.
   */
  hasDetails: boolean
  /** Returns what an open row shows below its line. Only called for open rows, because it is expensive. */
  details: () => { body?: RowBody; sections: ToolDetailSection[] }
}

/**
 * Returns undefined for an item that has no row, such as a tool call without a name.
 */
export function activityRowModel(item: RuntimeItem, location?: ProjectLocation): CompactRowModel | undefined {
  const model = rowModel(item)
  // The icon decides, not the item's type. A command summarized as an installation has the icon
  // `download` and keeps its `cd`.
  return model?.icon === 'terminal' ? withoutOwnFolder(model, location) : model
}

function rowModel(item: RuntimeItem): CompactRowModel | undefined {
  if (item.type === 'command_execution') return commandRowModel(item)
  if (item.type === 'file_change') return fileChangeRowModel(item)
  if (item.type === 'web_search') return webSearchRowModel(item)
  return isToolLikeItem(item) ? toolCallRowModel(item) : undefined
}

/** Removes a `cd` to the agent's own folder, because agents begin most commands with it. */
function withoutOwnFolder(model: CompactRowModel, location: ProjectLocation | undefined): CompactRowModel {
  // For a command, `parts.path` holds the command's text, not a path. In `/work/bakery`, the text
  // `cd /work/bakery/ && rm -rf data` is split into the folder and `rm -rf data`. The folder's
  // relative label is `.`, so the title becomes `Run: rm -rf data`.
  const { prefix, path: text } = model.parts ?? {}
  const { folder, command } = splitFolder(text ?? '')
  if (prefix === undefined || !folder || !location || toProjectRelativeLabel(folder, location) !== '.')
    return model
  // The title and its parts both contain the command, so they must be replaced together.
  return { ...model, title: prefix + command, parts: { prefix, path: command, filePath: false } }
}

/** Whether the user stopped or refused the step. Like a failed step it did nothing, but it's no error. */
export const wasCancelled = ({ payload }: RuntimeItem): boolean => payload.wasCancelled === true

/** Whether the agent ended while the step waited for the user's permission. */
export const wasLeftUnanswered = (item: RuntimeItem): boolean =>
  item.payload.isUnanswered === true && isFailedItem(item)

/** Whether the host stopped in the middle of the step. */
export const wasInterrupted = (item: RuntimeItem): boolean =>
  item.payload.wasInterrupted === true && isFailedItem(item)

/**
 * Leaves out steps that ended for a reason outside themselves. wasNeverMade builds on this, so a
 * refused edit keeps its diff.
 */
export const hasFailedByItself = (item: RuntimeItem): boolean =>
  isFailedItem(item) && !wasCancelled(item) && !wasLeftUnanswered(item) && !wasInterrupted(item)

export function isFailedItem({ payload }: RuntimeItem): boolean {
  // An exit code other than 0 counts as a failure whatever the status says. A missing code says
  // nothing.
  return payload.status === 'error' || (typeof payload.exitCode === 'number' && payload.exitCode !== 0)
}

function toolCallRowModel(item: RuntimeItem): CompactRowModel | undefined {
  const { payload } = item
  if (!trimmedText(payload.name)) return undefined
  const title = toolCallTitle(payload)
  const isFailed = isFailedItem(item)
  const isEdit = isFileEditToolCall(payload)
  // `parts.path` can also hold a command or a search text, so it is used as a path only if
  // `filePath` is set.
  const path = title.parts?.filePath ? title.parts.path : undefined
  // A failed read is left out, so its error appears in the raw sections instead of the file's
  // content.
  const isRead = !isFailed && !isEdit && activityCategory(item) === 'viewed'
  // Show what the agent read, if the result contains it. Otherwise, show the file, which may have changed
  // since the agent read it.
  const fetchPath = isRead && item.state === 'completed' && !hasValue(payload.result) ? path : undefined
  return {
    ...title,
    isFailed,
    diffSummary: isEdit && !wasNeverMade(item) ? editLineStats(payload) : undefined,
    hasDetails:
      hasValue(payload.args) ||
      hasValue(payload.result) ||
      fetchPath !== undefined ||
      (isEdit && hasValue(payload.changes)),
    // The order matters, because the first view that has content wins: the error of a failed edit,
    // its diff, the file, the text that was read, and last the raw arguments and result.
    details() {
      if (isEdit && wasNeverMade(item)) return { sections: failureSections(payload) }
      const diff = isEdit ? diffBody(payload, path ?? '') : undefined
      if (diff) return { body: diff, sections: [] }
      if (fetchPath) return { body: { kind: 'file', path: fetchPath }, sections: [] }
      const read = isRead ? readToolFileContent(payload) : undefined
      if (!read) return { sections: rawSections(payload) }
      return {
        body: { kind: 'text', text: read.text, language: languageOfPath(read.path ?? path) },
        sections: [],
      }
    },
  }
}

/**
 * Kinds without an entry get the icon `terminal`, which also makes activityRowModel remove a `cd`
 * to the agent's own folder from their titles.
 */
const commandIcons: Partial<Record<CommandSummary['kind'], ToolIcon>> = {
  view: 'file',
  list: 'list',
  search: 'search',
  install: 'download',
}

function commandRowModel(item: RuntimeItem): CompactRowModel {
  const { payload, streams } = item
  const written = trimmedText(payload.command)
  // Stays undefined without a command, so the fallbacks `Command` and `(command)` below can apply.
  const command = written && showHidden(written)
  const summary = commandSummaryOf(payload)
  // Older hosts also send the command of a project's setup script.
  const isSetup = payload.name === 'setup' && payload.turnIndependent === true
  // A setup script is titled `Setup`, followed by its command on one line if there is one. For
  // other commands, the summary goes before the full command. A setup script with neither command
  // nor output has nothing to open.
  return {
    ...(isSetup
      ? labelledTitle('terminal', t('Setup'), command?.replace(/\s*\n\s*/g, ' '))
      : summary
        ? summaryTitle(summary)
        : command
          ? runTitle(command)
          : { icon: 'terminal', title: t('Command') }),
    isFailed: isFailedItem(item),
    note: commandOutcome(payload),
    hasDetails: !isSetup || Boolean(command || streams.command_output),
    details() {
      const carried = firstText(payload, 'output', 'aggregatedOutput') ?? toolResultText(payload.result) ?? ''
      // Streamed output goes before the output in the payload. `||` also skips an empty stream, so
      // a command that was not streamed still shows its output.
      const output = cleanTerminalText(streams.command_output || carried).trimEnd()
      // A setup script without a command gets an empty line, which the filter below removes, so
      // its output starts at the top. Any other command without a text shows `$ (command)`.
      const line = isSetup && !command ? '' : `$ ${command ?? '(command)'}`
      const text = [line, output].filter(Boolean).join('\n\n')
      // Output is highlighted only if the command shows a file: for `cart.py` the language is
      // `python`. Other output is plain.
      const language = summary?.kind === 'view' ? languageOfPath(summary.path?.path) : 'plain'
      return { body: { kind: 'text', text, language }, sections: [] }
    },
  }
}

function summaryTitle({ kind, title, path }: CommandSummary): ToolTitle {
  const line = {
    icon: commandIcons[kind] ?? 'terminal',
    title: renderCommandTitle(title, commandTitleLabels),
  }
  // A label without a text falls through to the plain line, because there would be nothing to put
  // after the prefix.
  if (title.kind === 'label' && title.text) {
    return {
      ...line,
      parts: { prefix: commandTitleLabels.label(title.label) + colon(), path: title.text, filePath: false },
    }
  }
  if (title.kind !== 'view' || !path) return line
  const prefix = viewPrefix(title, commandTitleLabels.label)
  // The path counts as a file's path unless the summary says otherwise.
  return { ...line, parts: { prefix, path: path.path, filePath: path.filePath ?? true } }
}

function commandOutcome({ exitCode, durationMs }: RuntimePayload): string | undefined {
  // A failure's exit code replaces the duration. Code 0 is not shown.
  if (typeof exitCode === 'number' && exitCode !== 0) return t('Exit code {code}', { code: String(exitCode) })
  // Durations under a second are left out, and longer ones are rounded down: 999 ms gives no note,
  // and 1999 ms counts as 1 second.
  return typeof durationMs === 'number' && durationMs >= 1000
    ? formatDurationSeconds(Math.floor(durationMs / 1000))
    : undefined
}

function fileChangeRowModel(item: RuntimeItem): CompactRowModel {
  const { payload, streams } = item
  const path = trimmedText(payload.path) ?? editedPath(payload)
  const [icon, label] = changeKindLabel(payload.changeKind)
  // Used in the title if there is no path. It is dropped if it only repeats the label in any case,
  // so a change named `edit` is titled `Edit` and doesn't show the word twice.
  const fallback = firstText(payload, 'title', 'name')
  const isCreated = payload.changeKind === 'create'
  const isFailed = isFailedItem(item)
  const { args, result, changes, fileCount: count } = payload
  // A file count goes before a path in the title, so a change with `fileCount` 3 names the number
  // of files and not one of them.
  return {
    ...(typeof count === 'number'
      ? { icon, title: label + colon() + t('{count, plural, one {# file} other {# files}}', { count }) }
      : path
        ? pathTitle(icon, label, path)
        : labelledTitle(icon, label, fallback?.toLowerCase() === label.toLowerCase() ? undefined : fallback)),
    isFailed,
    diffSummary: wasNeverMade(item) ? undefined : editLineStats(payload),
    hasDetails:
      [args, result, changes, payload.diff, streams.file_change_output].some(hasValue) ||
      (isCreated && path !== undefined),
    details() {
      if (wasNeverMade(item)) return { sections: failureSections(payload) }
      // A created file is shown as its content in its own language, not as a diff of added lines.
      const diff = isCreated ? undefined : diffBody(payload, path ?? '')
      if (diff) return { body: diff, sections: [] }
      // The content is looked for in the arguments first and then rebuilt from the patch.
      const created = isCreated
        ? (firstText(argumentsOf(payload), 'content', 'file_text', 'text') ??
          addedFileContentFromPatch(payload, path ?? ''))
        : undefined
      const text = created ?? streams.file_change_output
      // An empty text counts as no content. A created file is then read from the project, and
      // other changes fall back to their raw arguments and result.
      if (text)
        return {
          body: { kind: 'text', text, language: languageOfPath(path) },
          sections: [],
        }
      return isCreated && path
        ? { body: { kind: 'file', path }, sections: [] }
        : { sections: rawSections(payload) }
    },
  }
}

/**
 * Any kind that isn't known, or a missing one, is treated as an edit.
 */
function changeKindLabel(kind: unknown): [ToolIcon, string] {
  if (kind === 'create') return ['create', t('Create')]
  if (kind === 'delete') return ['delete', t('Delete')]
  return ['edit', kind === 'move' ? t('Move') : t('Edit')]
}

function webSearchRowModel(item: RuntimeItem): CompactRowModel {
  const { args, result, resultCount } = item.payload
  // The results may be the list itself or stand under `results` in a record.
  const results = isRecord(result) ? result.results : result
  // A reported count goes before the length of the list. Without either there is no note, while a
  // count of 0 is still shown.
  const count =
    typeof resultCount === 'number' ? resultCount : Array.isArray(results) ? results.length : undefined
  return {
    ...describeWebSearchCall(item.payload),
    isFailed: isFailedItem(item),
    note: count === undefined ? undefined : t('{count, plural, one {# result} other {# results}}', { count }),
    hasDetails: hasValue(args) || hasValue(result),
    details: () => ({ sections: [section(t('Query'), args), section(t('Results'), result)] }),
  }
}

/**
 * Names that say no more than that a search was made, such as `WebSearch` or `google_web_search`.
 * The whole name has to match, so `search_docs` counts as a name of its own.
 */
const GENERIC_SEARCH_NAME = /^(?:(?:google[_ ]?)?web[_ ]?search|search|fetch)$/i

export function describeWebSearchCall(payload: RuntimePayload): ToolTitle {
  // The payload is spread last, so its own fields win over arguments of the same name.
  const fields = { ...argumentsOf(payload), ...payload }
  const [query, name, action, url, pattern] = ['query', 'name', 'action', 'url', 'pattern'].map((key) =>
    trimmedText(fields[key]),
  )
  const queries = Array.isArray(fields.queries) ? fields.queries.flatMap((one) => trimmedText(one) ?? []) : []
  const labelled = (label: string, text: string): ToolTitle => ({
    ...labelledTitle('web', label, text),
    parts: { prefix: label + colon(), path: text, filePath: false },
  })
  // Without a pattern, the call is treated below as opening the page, if it has a URL.
  if (action === 'find_in_page' && pattern) {
    return {
      icon: 'web',
      title: url ? t('Find “{pattern}” in {url}', { pattern, url }) : `${t('Find')}${colon()}"${pattern}"`,
    }
  }
  if ((action === 'open_page' || action === 'find_in_page') && url) return labelled(t('Open page'), url)
  // A missing action counts as a search. Several queries are joined, so `rye` and `spelt` become
  // `rye · spelt`.
  if ((action ?? 'search') === 'search' && queries.length > 1)
    return labelled(t('Search the web'), queries.join(' · '))
  // A tool with a name of its own shows its query without the label. With the name `WebSearch` and
  // the query `rye`, `ownName` is undefined, so the title is `Search the web: rye`.
  const ownName = name && !GENERIC_SEARCH_NAME.test(name) ? name : undefined
  if (query && !GENERIC_SEARCH_NAME.test(query) && !ownName) return labelled(t('Search the web'), query)
  return { icon: 'web', title: query ?? ownName ?? t('Search the web') }
}

function diffBody(payload: RuntimePayload, filePath: string): DiffBody | undefined {
  const diffText = editDiffText(payload)
  const { oldText, newText } = payload
  const hasTexts = typeof oldText === 'string' && typeof newText === 'string'
  // Without diff text the result is undefined, and the callers go on to their next view. The two
  // texts are passed on only as a pair, and an empty string counts as a text.
  return diffText ? { kind: 'diff', diffText, filePath, ...(hasTexts && { oldText, newText }) } : undefined
}

function rawSections({ args, result }: RuntimePayload): ToolDetailSection[] {
  // Both sections are returned even if they are empty, since the view drops blank ones.
  // failureSections relies on this order when it reverses the list to put the result first.
  return [section(t('Arguments'), args), section(t('Result'), result)]
}

/**
 * Whether an edit failed, so that its error is shown instead of its diff. If the user refused the edit, the
 * diff that the agent proposed is still shown.
 */
const wasNeverMade = (item: RuntimeItem): boolean => hasFailedByItself(item) && hasValue(item.payload.result)

/** Returns why the edit wasn't made, and then what was requested. */
const failureSections = (payload: RuntimePayload): ToolDetailSection[] => rawSections(payload).toReversed()

/** Signs that a text is Markdown. After a heading there is an empty line, unlike after a comment in code. */
const MARKDOWN_SIGNS = /^(?:#{1,6} .+(?:\n\s*\n|\n*(?![^]))|```|\|.+\|$)|\*\*\S[^*\n]*\*\*|\]\(https?:/m

function section(label: string, value: unknown): ToolDetailSection {
  const text = toolResultText(value)
  // The signs are looked for in the text as it was sent, not in the formatted one. A value that
  // isn't a text or a list of text blocks is written as names and values and isn't rendered as
  // Markdown.
  return {
    label,
    text: readableValue(text ?? value),
    renderAsMarkdown: text !== undefined && MARKDOWN_SIGNS.test(text),
  }
}

/**
 * Empty objects, empty lists, empty strings, null and undefined count as no value. 0 and false do
 * count, so a tool that answers `false` can still be opened.
 */
function hasValue(value: unknown): boolean {
  return typeof value === 'object' && value !== null
    ? Object.keys(value).length > 0
    : value != null && value !== ''
}
