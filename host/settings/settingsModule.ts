import {
  DesktopSettingsPatchSchema,
  DesktopSettingsSchema,
  patchSharedSettings,
} from '../../renderer/contracts/settings/desktopSettings.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { get, post } from '../http/route.ts'

export function createSettingsModule({ settings }: HostContext): HostModule {
  /** What clients may see: credentials of agents stay here. */
  const visible = () => ({ settings: DesktopSettingsSchema.parse(settings.read()) })
  return {
    routes: [
      get('/api/settings', 'session:read', visible),
      post('/api/settings', 'projects:manage', DesktopSettingsPatchSchema, ({ body }) => {
        settings.write(patchSharedSettings(settings.read(), body))
        return visible()
      }),
    ],
  }
}
