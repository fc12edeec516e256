import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { isFolderKey, isSubjectKey } from './requestReaders.ts'

/** What the user already sees of a tool's input. */
export type Shown = {
  /** `task`: the prompt for another agent. `change`: the diff of a file. */
  as: 'command' | 'change' | 'task' | 'other'
  /** The command, file or address that the tool acts on. */
  subject?: string | undefined
  /** The folders in which the command would run. */
  folders?: readonly string[]
}

type Rule = (value: unknown) => boolean
const isOff: Rule = (value) => value === false
const isNumber: Rule = (value) => typeof value === 'number'
const whateverTheirValue = (...names: string[]): Record<string, Rule> =>
  Object.fromEntries(names.map((name) => [name, () => true]))

/**
 * Members of tool inputs that don't change what runs, with the values for which that is certain, and members
 * that are shown in another form. Any other member has to be shown, because it may change everything.
 */
const NEEDLESS: Record<Shown['as'], Readonly<Record<string, Rule>>> = {
  command: {
    ...whateverTheirValue('description', 'dangerouslyDisableSandbox'),
    timeout: isNumber,
    timeout_ms: isNumber,
    yield_time_ms: isNumber,
    run_in_background: isOff,
    is_background: isOff,
  },
  change: {
    ...whateverTheirValue('content', 'file_text', 'diff', 'patch', 'changes', 'edits'),
    ...whateverTheirValue('old_string', 'new_string', 'oldString', 'newString', 'replace_all', 'replaceAll'),
  },
  task: whateverTheirValue(
    'prompt',
    'description',
    'name',
    'role',
    'agent',
    'subagent_type',
    'run_in_background',
  ),
  other: {},
}

/** Returns the members of a tool's input that the user doesn't see yet, each with its name as the label. */
export function otherMembers(input: Record<string, unknown>, shown: Shown): [label: string, text: string][] {
  return Object.entries(input).flatMap(([name, value]): [string, string][] => {
    const text = memberText(value)
    const needless = Object.hasOwn(NEEDLESS[shown.as], name) && NEEDLESS[shown.as][name]?.(value)
    return text === '' || needless || isRepeated(name, value, shown) ? [] : [[`${name}:`, text]]
  })
}

/**
 * Whether a member only repeats what the user sees. Its name matters as well: a command's argument can have the
 * same text as its folder.
 */
function isRepeated(name: string, value: unknown, { as, subject, folders = [] }: Shown): boolean {
  if (isFolderKey(name) && folders.includes(value as string)) return true
  return (as === 'change' || isSubjectKey(name)) && [value].flat().every((part) => part === subject)
}

/** Returns an empty string for values that contain nothing. */
function memberText(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (typeof value === 'string') return value.trim() && value
  const isEmpty = Array.isArray(value)
    ? value.length === 0
    : isRecord(value) && Object.keys(value).length === 0
  if (isEmpty) return ''
  const line = JSON.stringify(value)
  return line.length > 80 ? JSON.stringify(value, null, 2) : line
}
