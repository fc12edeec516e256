import { type Message, msg, t } from '../../frame/text/t.ts'

/**
 * Translates the answers that known agents offer to a request. Any other answer is shown as its
 * agent wrote it.
 */
export function answerLabel(label: string): string {
  const known = ANSWERS.get(label.toLowerCase())
  return known ? t(known) : label
}

const ANSWERS = new Map<string, Message>([
  ['allow', msg('Allow')],
  ['allow once', msg('Allow once')],
  ['allow for this session', msg('Allow for this session')],
  ['always allow', msg('Always allow')],
  ['deny', msg('Deny')],
  ['reject', msg('Reject')],
  ['yes', msg('Yes')],
  ['yes, proceed', msg('Yes, proceed')],
  ['yes, allow all edits during this session', msg('Yes, allow all edits during this session')],
  ['yes, and auto-accept edits', msg('Yes, and auto-accept edits')],
  ['yes, and manually approve edits', msg('Yes, and manually approve edits')],
  ['no', msg('No')],
  ['no, keep planning', msg('No, keep planning')],
  ['no, and tell codex what to do differently', msg('No, and tell Codex what to do differently')],
])

/**
 * The label of a tool. If the agent didn't name the tool, its kind, or undefined if the kind
 * says nothing useful.
 */
export function toolLabel(toolName: string): string | undefined {
  const kind = KINDS.get(toolName)
  return kind ? t(kind) : NAMELESS.has(toolName) ? undefined : toolName
}

const KINDS = new Map<string, Message>([
  ['read', msg('Read')],
  ['edit', msg('Edit')],
  ['delete', msg('Delete')],
  ['move', msg('Move')],
  ['search', msg('Search')],
  ['execute', msg('Run')],
  ['fetch', msg('Fetch')],
  ['switch_mode', msg('Switch mode')],
])

const NAMELESS = new Set(['think', 'other', 'tool'])
