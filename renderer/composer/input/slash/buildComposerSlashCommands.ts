import type { SlashCommandEntry } from '../../../contracts/records/agents/capabilities.ts'
import type { SkillEntry } from '../../../contracts/records/extensions/skill.ts'
import type { PresentationMode } from '../../../contracts/records/threads/threadConfig.ts'
import { msg } from '../../../frame/text/t.ts'
import { makeSlashCommand, type SlashCommandOffer } from '../../builtInSlashCommands.ts'
import { getProviderSlashCommands } from '../../registries.ts'
import { commandLabel } from './matchSlashCommand.ts'

export const SIDE_CHAT_COMMAND = 'btw'

export type SlashContext = {
  agentKind?: string
  presentationMode?: PresentationMode
  supportsSideChat?: boolean
  /**
   * False if the agent has no plan mode. `/plan` is then unavailable, because the agent would start to work
   * immediately.
   */
  canPlan?: boolean
  supportsFast?: boolean
}

export type SlashCommandOptions = SlashContext &
  Partial<SlashCommandOffer> & {
    skillCommands?: readonly SlashCommandEntry[]
    /**
     * Whether `skillCommands` contains all skills. If so, any other skill that the agent reports is outdated.
     */
    skillCatalogAuthoritative?: boolean
    disabledSkillNames?: readonly string[]
    /**
     * Disabled skills, which are removed from the list. An agent keeps reporting them until its next session.
     */
    switchedOff?: readonly Pick<SkillEntry, 'name' | 'description'>[]
    /** The project's folder. Hides commands that the agent only has in other projects. */
    folder?: string | undefined
  }

/**
 * Returns the commands that "/" offers for an agent. `fallback` is used until the agent's session has
 * reported its commands.
 */
export function buildComposerSlashCommands(
  session: readonly SlashCommandEntry[] | undefined,
  fallback: readonly SlashCommandEntry[] | undefined,
  options: SlashCommandOptions = {},
): SlashCommandEntry[] {
  const { agentKind, presentationMode, hasEffort = false, supportsFast = false, canPlan = true } = options
  const known = fallback?.filter(({ folder }) => !folder || folder === options.folder)
  const { switchedOff = [] } = options
  const reported = (session?.length ? session : (known ?? [])).filter(
    (command) => !switchedOff.some((skill) => isSameSkill(command, skill)),
  )
  const skills = mergeSkills(reported, options)
  const plainOf = (commands: readonly SlashCommandEntry[]) =>
    without(
      commands.filter((each) => !isSkill(each)),
      skills,
    )
  if (presentationMode === 'terminal') return [...plainOf(reported), ...skills]

  const provider = agentKind ? getProviderSlashCommands(agentKind) : undefined
  const built = provider?.buildCommands({ hasEffort, supportsFast, canPlan }) ?? []
  const ofAgent = !provider || provider.includeSessionCommands ? reported : []
  const commands = [...built, ...without(plainOf(ofAgent), built), ...skills]
  if (presentationMode !== 'gui' || !options.supportsSideChat) return commands
  const sideChat = makeSlashCommand(
    SIDE_CHAT_COMMAND,
    msg('Ask on the side, without interrupting the thread'),
  )
  return [sideChat, ...without(commands, [sideChat])]
}

/**
 * Merges skills by name. The app's own list comes first, because it has more details than the agent's report.
 */
function mergeSkills(
  reported: readonly SlashCommandEntry[],
  options: SlashCommandOptions,
): SlashCommandEntry[] {
  const { skillCommands = [], skillCatalogAuthoritative, disabledSkillNames = [] } = options
  const taken = new Set(disabledSkillNames.map((name) => name.toLowerCase()))
  return [...skillCommands, ...(skillCatalogAuthoritative ? [] : reported.filter(isSkill))].filter(
    (skill) => !taken.has(nameOf(skill)) && taken.add(nameOf(skill)),
  )
}

function without(
  commands: readonly SlashCommandEntry[],
  others: readonly SlashCommandEntry[],
): SlashCommandEntry[] {
  const names = new Set(others.map(nameOf))
  return commands.filter((command) => !names.has(nameOf(command)))
}

/**
 * Whether two entries are the same skill. Also compares their descriptions, because an agent may have a
 * command with the same name. Some agents truncate long descriptions.
 */
const isSameSkill = (
  command: SlashCommandEntry,
  { name, description }: Pick<SkillEntry, 'name' | 'description'>,
) =>
  nameOf(command) === name.toLowerCase() &&
  description !== undefined &&
  command.description?.includes(description.slice(0, 40)) === true

const isSkill = ({ section }: SlashCommandEntry) => section === 'skills'
const nameOf = (command: SlashCommandEntry) => commandLabel(command).toLowerCase()
