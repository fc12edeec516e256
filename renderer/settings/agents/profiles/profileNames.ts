import type { AgentProfile } from '../../../contracts/records/agents/agentProfile.ts'

type Profiles = Readonly<Record<string, AgentProfile>>

export const profileName = ({ displayName, id }: AgentProfile) => displayName || id

/** Returns the id of a built-in agent's profile, or undefined for the agent itself. */
export function profileIdOf(agentKind: string): string | undefined {
  return agentKind.split(':')[1]
}

/**
 * Creates an unused profile id. Folders are named after it, so it contains only characters that are safe in
 * paths and shells.
 */
export function newProfileId(name: string, profiles: Profiles): string {
  const words = name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .match(/[a-z0-9]+/g)
  const base = words?.join('-').slice(0, 32) ?? 'profile'
  let id = base
  for (let count = 2; Object.hasOwn(profiles, id); count += 1) id = `${base}-${count}`
  return id
}

/** Whether another profile of the agent has this name. Disabled profiles count, too. */
export function isProfileNameTaken(
  name: string,
  driver: string,
  profiles: Profiles,
  ownId?: string,
): boolean {
  const wanted = name.trim().toLowerCase()
  return Object.values(profiles).some(
    (other) =>
      other.driver === driver && other.id !== ownId && profileName(other).trim().toLowerCase() === wanted,
  )
}

/** Returns the parsed configuration of a profile, or undefined if it is invalid. */
export function readProfileConfig<Config>(
  parse: (config: unknown) => Config,
  profile: AgentProfile | undefined,
) {
  try {
    return profile && parse(profile.config)
  } catch {
    return undefined
  }
}
