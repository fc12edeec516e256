/*
 * Renders the plain agents page, a title with a hint to pick an agent, and keeps no state.
 */
import { t } from '../../../frame/text/t.ts'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'

export function AgentsSettingsSection() {
  return (
    <SettingsPage
      title={t('Agents')}
      description={t(
        'Choose an agent from the list to sign in, update it or change its settings. You can install more from the agent registry.',
      )}
    />
  )
}
