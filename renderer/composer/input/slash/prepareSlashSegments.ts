import type { SlashCommandEntry } from '../../../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { segmentsToPromptText, skillSegmentFromFields } from '../../../runtime/values/segments.ts'
import {
  type ConfigChange,
  resolveBuiltInSlashAction,
  type SlashCommandAction,
} from '../../builtInSlashCommands.ts'
import { getProviderSlashCommands } from '../../registries.ts'
import { SIDE_CHAT_COMMAND, type SlashContext } from './buildComposerSlashCommands.ts'
import { commandLabel } from './matchSlashCommand.ts'

/* Interprets a command at the start of a prompt, just before the prompt is sent. */

/**
 * If the user has typed the name of a skill at the start of a prompt, replaces the name with a reference to
 * the skill. Does nothing if the composer has a command with the same name.
 */
export function prepareSlashSegments(
  segments: readonly PromptSegment[],
  commands: readonly SlashCommandEntry[],
  context: SlashContext,
): PromptSegment[] {
  const isOwn =
    resolveSideChatCommand(segments, context) ??
    resolveLeadingChange(segments, context) ??
    resolveLocalSlashAction(segmentsToPromptText(segments), context)
  return isOwn ? [...segments] : bindLeadingSkill(segments, commands)
}

/**
 * Returns the composer's own action for a command. An agent's module can replace the built-in actions. In
 * terminal mode, all commands go to the agent.
 */
export function resolveLocalSlashAction(
  text: string,
  { agentKind, presentationMode, canPlan = true }: SlashContext,
): SlashCommandAction | undefined {
  if (presentationMode === 'terminal') return undefined
  const provider = agentKind ? getProviderSlashCommands(agentKind) : undefined
  const action = (provider?.resolveLocalAction ?? resolveBuiltInSlashAction)(text)
  return action?.kind === 'set-mode' && !canPlan ? undefined : action
}

export type LeadingChange = { action: ConfigChange; segments: PromptSegment[] }

/**
 * If a prompt consists of a command such as "/plan" and a task, returns the setting that the command changes,
 * and the task as `segments`.
 */
export function resolveLeadingChange(
  segments: readonly PromptSegment[],
  context: SlashContext,
): LeadingChange | undefined {
  const leading = leadingName(segments)
  const action = leading?.sign === '/' ? resolveLocalSlashAction(`/${leading.name}`, context) : undefined
  if (!leading || !action || action.kind === 'open-control') return undefined
  if (action.kind === 'toggle-fast' && !context.supportsFast) return undefined
  const rest = segments.toSpliced(leading.index, 1, ...textSegments(leading.rest.trimStart()))
  return segmentsToPromptText(rest) ? { action, segments: rest } : undefined
}

export type SideChatCommand = { kind: 'open-side-chat'; prompt: string; segments: PromptSegment[] }

/**
 * If a prompt starts with the command that opens a side chat, returns the text after it: the question to ask
 * there.
 */
export function resolveSideChatCommand(
  segments: readonly PromptSegment[],
  context: SlashContext,
): SideChatCommand | undefined {
  if (!context.supportsSideChat || context.presentationMode === 'terminal') return undefined
  const leading = leadingName(segments)
  if (leading?.sign !== '/' || leading.name !== SIDE_CHAT_COMMAND) return undefined
  const rest = segments.toSpliced(leading.index, 1, ...textSegments(leading.rest.trimStart()))
  return { kind: 'open-side-chat', prompt: segmentsToPromptText(rest), segments: rest }
}

/**
 * If a prompt starts with the name of a skill, replaces the name with a reference to the skill, as if the
 * user had selected it from the list.
 */
export function bindLeadingSkill(
  segments: readonly PromptSegment[],
  commands: readonly SlashCommandEntry[],
): PromptSegment[] {
  const leading = segments.some(({ kind }) => kind === 'skill') ? undefined : leadingName(segments)
  const command = commands.find(
    (each) => each.section === 'skills' && commandLabel(each).toLowerCase() === leading?.name,
  )
  if (!leading || !command?.skillInvocation) return [...segments]
  const skill = skillSegmentFromFields(command)
  return skill
    ? segments.toSpliced(leading.index, 1, skill, ...textSegments(leading.rest))
    : segments.toSpliced(leading.index, 1, ...textSegments(command.skillInvocation + leading.rest))
}

function leadingName(segments: readonly PromptSegment[]) {
  const index = segments.findIndex(
    (segment) => segment.kind !== 'attachment' && (segment.kind !== 'text' || segment.content.trim() !== ''),
  )
  const first = segments[index]
  // Ignore quoted text, even if it starts with a command.
  if (first?.kind !== 'text' || first.selection) return undefined
  const [whole, sign, name] = /^\s*([/$])([a-z\d][a-z\d-]*)(?!\S)/i.exec(first.content) ?? []
  return whole
    ? { index, sign, name: name?.toLowerCase(), rest: first.content.slice(whole.length) }
    : undefined
}

const textSegments = (content: string): PromptSegment[] => (content ? [{ kind: 'text', content }] : [])
