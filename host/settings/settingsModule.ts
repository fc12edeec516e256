import { AgentProfileCommandSchema } from '../../renderer/contracts/records/agents/agentProfileCommand.ts'
import {
  SECRET_MASK,
  keepAgentSecrets,
  SECRET_AGENT_SETTING_KEYS,
} from '../../renderer/contracts/settings/agentSecrets.ts'
import { withoutKey } from '../../renderer/contracts/settings/collections.ts'
import {
  DesktopSettingsSchema,
  DesktopSettingsWriteSchema,
  patchSharedSettings,
} from '../../renderer/contracts/settings/desktopSettings.ts'
import { parseSharedSettings } from '../../renderer/contracts/settings/parseSharedSettings.ts'
import { pickSettings } from '../../renderer/contracts/settings/settingsSync.ts'
import { rebaseWrite } from '../../renderer/contracts/settings/settingsWrite.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { get, post } from '../http/route.ts'
import { mcpServersIn, storableEntries } from '../mcp/serverLists.ts'
import {
  acceptWrittenProfiles,
  createProfile,
  profileSecretScope,
  requireSecretsOf,
  runProfileCommand,
  setProfileEnvironment,
} from './agentProfiles.ts'
import { saveSettings, settingsSecretScope } from './saveSettings.ts'

/**
 * Settings that only the host itself writes, because they describe its state, such as whether remote access
 * is enabled. Values that windows send for them are ignored.
 */
const isOwnSetting = (key: string) => key.startsWith('remoteAccess') || key === 'hostSecretsPlace'

export function createSettingsModule(host: HostContext): HostModule {
  const { settings, secrets } = host
  const save = (next: SharedSettings) => saveSettings(host, next)
  /** Returns the settings for clients, without the credentials of agents. */
  const visible = () => ({ settings: DesktopSettingsSchema.parse(settings.read()) })
  secrets.isSealed
    .then((isSealed) => {
      const hostSecretsPlace = isSealed ? 'key-store' : 'file'
      const stored = settings.read()
      if (stored.hostSecretsPlace !== hostSecretsPlace) save({ ...stored, hostSecretsPlace })
    })
    // Saving fails if the host has already stopped. The next start then saves this setting.
    .catch(() => undefined)
  const profiles = () => ({ profiles: settings.read().agentInstances })
  return {
    procedures: [
      procedure('getSharedSettings', () => settings.read()),
      procedure('setSharedSettings', (write) => {
        const stored = settings.read()
        const change = rebaseWrite(write, stored)
        const written = parseSharedSettings({ ...stored, ...change })
        const agentInstances = acceptWrittenProfiles(written.agentInstances, stored.agentInstances)
        const removed = Object.values(stored.agentInstances).filter(({ id }) => !agentInstances[id])
        for (const profile of removed) requireSecretsOf(host, profile)
        save({
          ...written,
          ...pickSettings(stored, isOwnSetting),
          agentSettings: keepAgentSecrets(written.agentSettings, stored.agentSettings),
          agentInstances,
          mcpServers: change.mcpServers
            ? storableEntries(host, { kind: 'global' }, written.mcpServers)
            : stored.mcpServers,
        })
        for (const { id } of removed) secrets.replace(profileSecretScope(id), {})
      }),
      procedure('getMcpServersWithSecrets', () => {
        secrets.requireReadable()
        return mcpServersIn(host, { kind: 'global' })
      }),
      procedure('setAgentSecretSetting', ({ agentKind, key, value }) => {
        if (!SECRET_AGENT_SETTING_KEYS.includes(key)) {
          throw new HostError(400, 'invalid_request', `"${key}" is not a secret setting.`)
        }
        if (value === SECRET_MASK) return
        // Don't accept changes while the key store is locked. Otherwise, a key would seem deleted, but be
        // used again once the store is unlocked.
        secrets.requireReadable()
        const scope = settingsSecretScope(agentKind)
        secrets.replace(
          scope,
          value ? { ...secrets.read(scope), [key]: value } : withoutKey(secrets.read(scope), key),
        )
        const stored = settings.read()
        const { [key]: _former, ...others } = stored.agentSettings[agentKind] ?? {}
        const values = value === '' ? others : { ...others, [key]: SECRET_MASK }
        save({ ...stored, agentSettings: { ...stored.agentSettings, [agentKind]: values } })
      }),
      procedure('createProfile', (profile) => createProfile(host, profile)),
      procedure('setProfileEnvironment', ({ instanceId, environment }) =>
        setProfileEnvironment(host, instanceId, environment),
      ),
    ],
    routes: [
      get('/api/settings/agent-profiles', 'session:read', profiles),
      post(
        '/api/settings/agent-profiles/command',
        'session:operate',
        '4 MB',
        AgentProfileCommandSchema,
        ({ body }) => {
          runProfileCommand(host, body)
          return profiles()
        },
      ),
      get('/api/settings', 'session:read', visible),
      post('/api/settings', 'session:operate', '16 MB', DesktopSettingsWriteSchema, ({ body }) => {
        const stored = settings.read()
        save(patchSharedSettings(stored, rebaseWrite(body, stored)))
        return visible()
      }),
    ],
  }
}
