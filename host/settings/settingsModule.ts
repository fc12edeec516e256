import {
  keepAgentSecrets,
  SECRET_AGENT_SETTING_KEYS,
} from '../../renderer/contracts/settings/agentSecrets.ts'
import {
  DesktopSettingsPatchSchema,
  DesktopSettingsSchema,
  patchSharedSettings,
} from '../../renderer/contracts/settings/desktopSettings.ts'
import { parseSharedSettings } from '../../renderer/contracts/settings/parseSharedSettings.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { get, post } from '../http/route.ts'
import { forWindows, saveSettings } from './saveSettings.ts'

export function createSettingsModule(host: HostContext): HostModule {
  const { settings } = host
  const save = (next: SharedSettings) => saveSettings(host, next)
  /** What clients may see: credentials of agents stay here. */
  const visible = () => ({ settings: DesktopSettingsSchema.parse(settings.read()) })
  return {
    procedures: [
      procedure('getSharedSettings', () => forWindows(settings.read())),
      procedure('setSharedSettings', (document) => {
        const written = parseSharedSettings(document)
        save({
          ...written,
          agentSettings: keepAgentSecrets(written.agentSettings, settings.read().agentSettings),
        })
      }),
      procedure('setAgentSecretSetting', ({ agentKind, key, value }) => {
        if (!SECRET_AGENT_SETTING_KEYS.includes(key)) {
          throw new HostError(400, 'invalid_request', `"${key}" is not a secret setting.`)
        }
        const stored = settings.read()
        const { [key]: _former, ...others } = stored.agentSettings[agentKind] ?? {}
        const values = value === '' ? others : { ...others, [key]: value }
        save({ ...stored, agentSettings: { ...stored.agentSettings, [agentKind]: values } })
      }),
    ],
    routes: [
      get('/api/settings', 'session:read', visible),
      post('/api/settings', 'projects:manage', DesktopSettingsPatchSchema, ({ body }) => {
        save(patchSharedSettings(settings.read(), body))
        return visible()
      }),
    ],
  }
}
