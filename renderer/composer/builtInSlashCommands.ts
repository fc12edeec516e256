import type { SlashCommandEntry } from '../contracts/records/agents/capabilities.ts'
import { type Message, msg, t } from '../frame/text/t.ts'

/** The capabilities of the agent and its model that determine which slash commands are available. */
export type SlashCommandOffer = { hasEffort: boolean; supportsFast: boolean; canPlan?: boolean }

export type ComposerControlTarget = 'model' | 'crew' | 'effort'

/** A command that the composer handles itself, without sending it to the agent. */
export type SlashCommandAction = { kind: 'open-control'; target: ComposerControlTarget } | ConfigChange
export type ConfigChange = { kind: 'toggle-fast' } | { kind: 'set-mode'; mode: 'plan' | 'agent' }

export function builtInSlashCommands(
  { hasEffort, supportsFast, canPlan = true }: SlashCommandOffer,
  extra: readonly SlashCommandEntry[] = [],
): SlashCommandEntry[] {
  return [
    makeSlashCommand('model', msg('Choose the model')),
    makeSlashCommand('crew', msg('Choose or edit the crew')),
    ...(canPlan
      ? [
          makeSlashCommand('plan', msg('Plan first, without changing files')),
          makeSlashCommand('agent', msg('Leave plan mode and start working')),
        ]
      : []),
    ...extra,
    ...(hasEffort ? [makeSlashCommand('effort', msg('Choose the reasoning effort'))] : []),
    ...(supportsFast ? [makeSlashCommand('fast', msg('Turn fast mode on or off'))] : []),
  ]
}

export function makeSlashCommand(id: string, message: Message): SlashCommandEntry {
  const description = t(message)
  return { id, label: `${id} - ${description}`, description }
}

const actions = new Map<string, SlashCommandAction>([
  ['/model', { kind: 'open-control', target: 'model' }],
  ['/crew', { kind: 'open-control', target: 'crew' }],
  ['/effort', { kind: 'open-control', target: 'effort' }],
  ['/fast', { kind: 'toggle-fast' }],
  ['/plan', { kind: 'set-mode', mode: 'plan' }],
  ['/agent', { kind: 'set-mode', mode: 'agent' }],
])

/**
 * Returns the action of a command that is the whole message. For a command that is followed by a task, use
 * `resolveLeadingChange`.
 */
export function resolveBuiltInSlashAction(text: string): SlashCommandAction | undefined {
  return actions.get(text.trim().toLowerCase())
}
