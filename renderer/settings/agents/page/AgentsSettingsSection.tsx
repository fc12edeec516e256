import { t } from '../../../frame/text/t.ts'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'

export function AgentsSettingsSection() {
  return (
    <SettingsPage
      title={t('Agents')}
      description={t(
        'Choose an agent in the list to sign in, update it or change its settings. The agent registry has more to install.',
      )}
    />
  )
}
