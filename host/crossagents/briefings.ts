import type { CrewBinding, CrewRole } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { RunReport } from './crossagentRun.ts'

/* Instructions for a crew of agents: for the lead agent, and for the members to which it delegates work. */

const POLICIES = {
  'crew-only': 'Hand work only to these roles, not to other agents or to sub-agents of your own.',
  'crew-first': 'Prefer these roles. Use other agents only for work that none of them suits.',
}

export function leadBriefing(crew: CrewBinding | undefined): string {
  if (!crew) return 'You no longer lead a crew.'
  return [
    'You lead a crew of agents that work in this same folder. Plan, hand out the work, check what comes back and answer the user. Its roles:',
    crew.roles.map(describeRole).join('\n'),
    'Give a role a task with the tool spawn_agent of the MCP server "crossagents", and get its result with wait_for_agent. A member knows only what you write into its task. When the user writes @ and a role, that part is for this role.',
    POLICIES[crew.policy],
  ].join('\n\n')
}

function describeRole({ label, brief, noEdits, parallel = 1 }: CrewRole): string {
  const notes = [brief, noEdits && 'Makes no edits.', parallel > 1 && `Up to ${parallel} tasks at once.`]
  return [`- ${label}:`, ...notes].filter(Boolean).join(' ')
}

export function memberBriefing(role: CrewRole | undefined, mayEdit: boolean): string {
  return [
    role ? `You are the ${role.label} of a crew of agents.` : 'Another agent hands you this task.',
    role?.brief,
    !mayEdit && 'Change no files.',
    'Your last message is all that the agent who asked will read: put the result there.',
  ]
    .filter(Boolean)
    .join(' ')
}

export function lateResults(reports: readonly RunReport[]): string {
  return `These runs have ended since you last looked. Go on with their results.\n\n${JSON.stringify(reports)}`
}
