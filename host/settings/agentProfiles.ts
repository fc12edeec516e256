import {
  AgentProfileSchema,
  type AgentProfile,
  type ProfileEnvironment,
} from '../../renderer/contracts/records/agents/agentProfile.ts'
import type { AgentProfileCommand } from '../../renderer/contracts/records/agents/agentProfileCommand.ts'
import { PROVIDER_KINDS } from '../../renderer/contracts/records/agents/providerKind.ts'
import { SECRET_MASK } from '../../renderer/contracts/settings/agentSecrets.ts'
import { agentChanges } from '../../renderer/contracts/settings/changes/agentChanges.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { saveSettings } from './saveSettings.ts'

type Profiles = SharedSettings['agentInstances']

/**
 * Restricts the ids of profiles, because each is also the name of a folder and a part of an agent kind, such
 * as `codex:work`.
 */
const PROFILE_ID = /^[a-z0-9][a-z0-9-]{0,47}$/
const VARIABLE_NAME = /^[A-Za-z_]\w*$/

export const profileSecretScope = (id: string) => `profile:${id}`

export function runProfileCommand(host: HostContext, command: AgentProfileCommand): void {
  if (command.kind === 'create') {
    const profile = AgentProfileSchema.safeParse(command.payload).data
    if (!profile) throw invalid('A profile needs an ID and a driver.')
    return void createProfile(host, profile)
  }
  const profile = requireProfile(host, command.instanceId)
  switch (command.kind) {
    case 'update': {
      const { displayName = profile.displayName, config = profile.config } = command
      return void store(host, {
        ...profile,
        displayName,
        config,
        enabled: command.enabled ?? profile.enabled,
      })
    }
    case 'set-environment':
      return void setProfileEnvironment(host, profile.id, command.environment)
    case 'remove': {
      requireSecretsOf(host, profile)
      const settings = host.settings.read()
      saveSettings(host, { ...settings, ...agentChanges.removeAgentInstance(settings, profile.id) })
      return host.secrets.replace(profileSecretScope(profile.id), {})
    }
    default:
      return command satisfies never
  }
}

export function createProfile(host: HostContext, profile: AgentProfile): AgentProfile {
  const { id, driver, environment = {} } = profile
  if (!PROFILE_ID.test(id))
    throw invalid("A profile's ID can contain only lowercase letters, digits and hyphens.")
  if (!PROVIDER_KINDS.some((kind) => kind === driver)) throw invalid(`"${driver}" can't have profiles.`)
  if (Object.hasOwn(host.settings.read().agentInstances, id))
    throw new HostError(409, 'profile_exists', `There is already a profile with the ID "${id}".`)
  return storeWithEnvironment(host, profile, environment, {})
}

/** Replaces all variables: a missing one is deleted. */
export function setProfileEnvironment(host: HostContext, id: string, environment: ProfileEnvironment) {
  const profile = requireProfile(host, id)
  requireSecretsOf(host, profile)
  return storeWithEnvironment(host, profile, environment, host.secrets.read(profileSecretScope(id)))
}

/**
 * Throws if the profile has secrets, but the secret store can't be read now. Call this before a change to the
 * profile, because the host couldn't change or delete the secrets either.
 */
export function requireSecretsOf({ secrets }: HostContext, { environment = {} }: AgentProfile): void {
  if (Object.values(environment).some(({ value }) => value === SECRET_MASK)) secrets.requireReadable()
}

/**
 * Returns the profiles to store after a window has sent the whole list. Windows can rename, configure and
 * remove profiles this way. New profiles and changed environment variables are ignored, because secrets in
 * them must not get into the settings document.
 */
export function acceptWrittenProfiles(written: Profiles, stored: Profiles): Profiles {
  return Object.fromEntries(
    Object.values(stored).flatMap(({ id, driver, environment }) => {
      const profile = written[id]
      return profile ? [[id, { ...profile, id, driver, environment }]] : []
    }),
  )
}

function storeWithEnvironment(
  host: HostContext,
  profile: AgentProfile,
  given: ProfileEnvironment,
  kept: Readonly<Record<string, string>>,
): AgentProfile {
  const environment: ProfileEnvironment = {}
  const secrets: Record<string, string> = {}
  for (const [name, { value, sensitive, storedAs = name }] of Object.entries(given)) {
    // Don't repeat the name in the error: the user may have pasted a key into the wrong field.
    if (!VARIABLE_NAME.test(name))
      throw invalid(
        "A variable's name may contain only letters, digits and underscores, and must not start with a digit.",
      )
    if (value.includes('\0')) throw invalid(`The value of ${name} contains a NUL character.`)
    if (!sensitive || value === '') {
      environment[name] = { value, sensitive }
      continue
    }
    if (value === SECRET_MASK && !Object.hasOwn(kept, storedAs))
      throw invalid(`No value is stored for ${name}. Enter it again.`)
    secrets[name] = value === SECRET_MASK ? kept[storedAs]! : value
    environment[name] = { value: SECRET_MASK, sensitive }
  }
  host.secrets.replace(profileSecretScope(profile.id), secrets)
  return store(host, { ...profile, environment })
}

function store(host: HostContext, profile: AgentProfile): AgentProfile {
  const settings = host.settings.read()
  saveSettings(host, { ...settings, ...agentChanges.setAgentInstance(settings, profile) })
  return profile
}

function requireProfile({ settings }: HostContext, id: string): AgentProfile {
  const { agentInstances } = settings.read()
  if (Object.hasOwn(agentInstances, id)) return agentInstances[id]!
  throw notFound(`The profile "${id}" doesn't exist.`)
}

const invalid = (message: string) => new HostError(400, 'invalid_request', message)
