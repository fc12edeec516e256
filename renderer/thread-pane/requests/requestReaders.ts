import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { runtimeRequestPayloadSchema } from '../../contracts/records/threads/runtimeEvent.ts'
import { t } from '../../frame/text/t.ts'
import { isCrossagentLaunchTool } from '../../state/conversation/items/toolCalls.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import { parseShellLine } from '../../state/conversation/projection/shell/parseShellLine.ts'
import { toProjectRelativeLabel } from '../../timeline/chatPaths.ts'
import { type ElicitationParams, readElicitation } from './elicitation/elicitationParams.ts'
import { readUserInputForm, type UserInputForm } from './questions/userInputForm.ts'
import type { RequestOption, RequestOutcome } from './types.ts'

export type ToolDetails = {
  toolName: string
  displayName?: string
  input: Record<string, unknown>
  decisionReason?: string
  blockedPath?: string
  /** Id of the tool call's item in the timeline. */
  itemId?: string
  /** What the agent says about the call. Gemini names a command's folder only here. */
  text?: string
}

export type PermissionDetails = { permission: string; patterns: string[]; metadata: Record<string, unknown> }

type WithOptions = { summary: string; options: readonly RequestOption[] }

export type ReadRequest =
  | { kind: 'elicitation'; params: ElicitationParams }
  | { kind: 'questions'; form: UserInputForm }
  | ({ kind: 'choice'; multiSelect: boolean } & WithOptions)
  | ({ kind: 'plan'; plan: string; planFilePath?: string } & WithOptions)
  | ({ kind: 'permission'; tool?: ToolDetails; permission?: PermissionDetails; raw?: string } & WithOptions)

export type RequestWithOptions = Extract<ReadRequest, WithOptions>

/**
 * Determines what an agent asks for. If the details can't be read, returns them as plain text, with the
 * summary and the options.
 */
export function readRequest({
  requestType,
  payload,
}: Pick<RuntimeRequest, 'requestType' | 'payload'>): ReadRequest {
  const { details } = payload
  const params = readElicitation(details)
  if (params) return { kind: 'elicitation', params }
  const form = readUserInputForm(details)
  if (form) return { kind: 'questions', form }

  const options = runtimeRequestPayloadSchema.safeParse({ options: payload.options }).data?.options
  const common = { summary: textOf(payload.summary) ?? '', options: options ?? defaultOptions() }
  const tool = readToolDetails(details)
  if (tool?.toolName === 'ExitPlanMode') {
    const { plan, planFilePath, plan_filename } = tool.input
    return {
      kind: 'plan',
      plan: textOf(plan) ?? '',
      planFilePath: textOf(planFilePath) ?? textOf(plan_filename),
      ...common,
    }
  }
  if (requestType === 'tool_user_input')
    return { kind: 'choice', multiSelect: payload.multiSelect === true, ...common }
  if (tool) return { kind: 'permission', tool, ...common }
  const permission = readPermissionDetails(details)
  return { kind: 'permission', ...(permission ? { permission } : { raw: detailsText(details) }), ...common }
}

const defaultOptions = (): RequestOption[] => [
  { optionId: 'allow', label: t('Allow'), kind: 'allow_once' },
  { optionId: 'deny', label: t('Deny'), kind: 'reject_once' },
]

function readToolDetails(details: unknown): ToolDetails | undefined {
  if (!isRecord(details) || typeof details.toolName !== 'string') return undefined
  const input = readInput(details.input)
  const { command } = input
  return {
    toolName: details.toolName,
    displayName: textOf(details.displayName),
    input: typeof command === 'string' ? { ...input, command: withoutShellQuotes(command) } : input,
    decisionReason: textOf(details.decisionReason),
    blockedPath: textOf(details.blockedPath),
    itemId: textOf(details.itemId),
    text: textOf(details.text),
  }
}

/** Some tools take only a text or a list, which has no names. */
function readInput(input: unknown): Record<string, unknown> {
  if (isRecord(input)) return input
  return input === undefined || input === null ? {} : { input }
}

/**
 * Joins the quoted pieces of a command. Codex reports a command without the shell that runs it, but leaves
 * the script in several quoted pieces if it contains quotes.
 */
function withoutShellQuotes(command: string): string {
  if (!QUOTED_PIECES.test(command)) return command
  const { commands, runsMore } = parseShellLine(command)
  const [script, ...more] = commands.flatMap(({ words }) => words)
  return script === undefined || more.length > 0 || runsMore ? command : script
}

/**
 * Matches a command that is a single word and begins with two quoted pieces. If there is more, such as a
 * redirection to a file, the command must be shown unchanged, because the user has to see all of it.
 */
const QUOTED_PIECES = /^(?:"(?:[^"\\]|\\[^])*"|'[^']*'){2}(?:"(?:[^"\\]|\\[^])*"|'[^']*'|[\w@%+=:,./-])*$/

function readPermissionDetails(details: unknown): PermissionDetails | undefined {
  if (!isRecord(details) || typeof details.permission !== 'string') return undefined
  const { permission, patterns, metadata } = details
  return {
    permission,
    patterns: Array.isArray(patterns) ? patterns.filter((pattern) => typeof pattern === 'string') : [],
    metadata: isRecord(metadata) ? metadata : {},
  }
}

/** Undefined for empty values. */
function detailsText(value: unknown): string | undefined {
  if (typeof value === 'string') return textOf(value)
  const isEmpty =
    value === null || value === undefined || (isRecord(value) && Object.keys(value).length === 0)
  return isEmpty ? undefined : JSON.stringify(value, null, 2)
}

const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value : undefined)

const SUBJECT_KEYS = [
  'command',
  'cmd',
  'file_path',
  'filePath',
  'filepath',
  'fileName',
  'notebook_path',
  'path',
  'url',
  'pattern',
  'query',
]

/** Whether a member is what the tool acts on. Some agents repeat a command as the list `commands`. */
export const isSubjectKey = (name: string): boolean => SUBJECT_KEYS.includes(name) || name === 'commands'

/** What a tool acts on. Never shortened, because it may be all that the user sees before allowing it. */
export function toolSubject(input: Record<string, unknown>): string | undefined {
  for (const key of SUBJECT_KEYS) {
    const value = input[key]
    const text = textOf(Array.isArray(value) ? value.join(' ') : value)
    if (text) return text
  }
  return undefined
}

const FOLDER_KEYS = ['cwd', 'workdir', 'working_directory', 'workingDirectory', 'directory', 'dir_path']

export const isFolderKey = (name: string): boolean => FOLDER_KEYS.includes(name)

/** How Gemini names the folder of a command in the call's text. */
const FOLDER_NOTE = /^\[(?:in|current working directory) ([^\]\n]+)\]\s*/

/** Returns the folders in which a command would run, and what else its agent says about it. */
export function readCommandFolders(input: Record<string, unknown>, text = '') {
  const [note = '', noted] = FOLDER_NOTE.exec(text) ?? []
  const folders = [noted, ...FOLDER_KEYS.map((key) => textOf(input[key]))]
  return {
    folders: [...new Set(folders.filter((folder) => folder !== undefined))],
    said: text.slice(note.length),
  }
}

/**
 * Whether this is the thread's own folder. The user has to see any other folder in which a command would run,
 * because the same command may delete other files there.
 */
export const isOwnFolder = (folder: string, own: ProjectLocation | undefined): boolean =>
  // Compare normalized paths, because agents write the same folder in several ways, especially on Windows.
  own !== undefined && toProjectRelativeLabel(folder, own) === '.'

/**
 * OpenCode asks before it leaves the project's folder, and then names only the destination, not the purpose.
 */
export const isOutsideFolderRequest = ({ input }: ToolDetails): boolean =>
  textOf(input.parentDir) !== undefined

/**
 * A task that an agent wants to give to another agent. Only the task is shown, because the tool's name and
 * its other input are meant for models.
 */
export function handedTask({
  toolName: name,
  input,
}: ToolDetails): { to?: string; prompt: string } | undefined {
  const isOwnHelper = /^(?:agent|task)$/i.test(name) && 'subagent_type' in input
  const prompt = isOwnHelper || isCrossagentLaunchTool({ name }) ? textOf(input.prompt) : undefined
  const helper = input.subagent_type === 'general-purpose' ? undefined : input.subagent_type
  const to = textOf(input.role) ?? textOf(input.agent) ?? textOf(helper)
  return prompt === undefined ? undefined : { prompt, ...(to && { to }) }
}

export function isLongSummary(summary: string): boolean {
  return summary.length > 160 || summary.includes('\n')
}

export function isDecliningOption({ kind, optionId }: RequestOption): boolean {
  return kind ? kind.startsWith('reject') : /^(?:deny|reject|decline|cancel|feedback|no$)/i.test(optionId)
}

/** Whether the option applies beyond this one request. */
function isLasting({ kind, optionId }: RequestOption): boolean {
  return /always|session|bypass|^auto$/i.test(kind ?? optionId)
}

/**
 * The highlighted option. Users press it out of habit, so it has the same meaning for all agents, and never
 * grants anything lasting.
 */
export function suggestedOption(options: readonly RequestOption[]): RequestOption | undefined {
  const once = options.filter((option) => !isLasting(option))
  return once.find((option) => !isDecliningOption(option)) ?? once[0]
}

/**
 * The option that declines a request when the user sends a message instead of answering. Undefined
 * for forms, which stay open.
 */
export function denyOptionOf(request: ReadRequest): RequestOption | undefined {
  if (request.kind !== 'permission' && request.kind !== 'plan') return undefined
  return request.options.find((option) => isDecliningOption(option) && !isLasting(option))
}

/**
 * The option that declines an open request when the user sends a message instead. Undefined if the request
 * comes from a helper: only the thread's agent gets the message, so the helper would be refused without a
 * reason.
 */
export const denialByMessage = (request: RuntimeRequest): RequestOption | undefined =>
  isAskedByHelper(request) ? undefined : denyOptionOf(readRequest(request))

export const isAskedByHelper = ({ payload }: RuntimeRequest): boolean => payload.asker !== undefined

/** The answer that keeps the agent planning. */
export function planFeedbackOption(request: ReadRequest & { kind: 'plan' }): RequestOption | undefined {
  return request.options.find(({ optionId }) => optionId === 'feedback') ?? denyOptionOf(request)
}

/**
 * Whether the answer to a plan is the name of an approval policy, which the caller must then set in the
 * thread. After any other answer, the agent reports its new mode itself.
 */
export const isModeChangingPlanAnswer = (optionId: string): boolean =>
  optionId === 'default' || optionId === 'auto'

export function outcomeOfOption(request: RequestWithOptions, optionId: string): RequestOutcome {
  const option = request.options.find((candidate) => candidate.optionId === optionId)
  const asksForRevision = request.kind === 'plan' && optionId === 'feedback'
  return asksForRevision || (option && isDecliningOption(option)) ? 'declined' : 'accepted'
}
