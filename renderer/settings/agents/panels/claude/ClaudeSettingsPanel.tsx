/*
 * Shows the settings of a Claude agent kind, for the agent itself or for one of its profiles. The
 * id derived from the agent kind decides between the two: without an id the list of profiles
 * appears, with one the settings of that profile. The profile's configuration is parsed once at
 * the top and passed down, so the context window editor and the profile section judge the same
 * value. The Chrome switch keeps no state of its own and saves straight to the host.
 */
import type { AgentProfile } from '../../../../contracts/records/agents/agentProfile.ts'
import {
  type ClaudeProfileConfig,
  parseClaudeProfileConfig,
} from '../../../../contracts/records/agents/agentProfileConfig.ts'
import { CLAUDE_CONTEXT_WINDOWS } from '../../../../contracts/records/agents/contextWindows.ts'
import { SwitchLabel } from '../../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../../frame/text/t.ts'
import { SettingsRow } from '../../../../frame/controls/SettingsForm.tsx'
import {
  useAgentHostAdapter,
  useAgentKindSettings,
  useAgentProfile,
  useCanEditAgentSettings,
} from '../../host/agentHostContext.tsx'
import { AgentProfileList } from '../../profiles/AgentProfileList.tsx'
import { LocalRouteCard } from '../../profiles/LocalRouteCard.tsx'
import { ProfileGate } from '../../profiles/ProfileGate.tsx'
import { profileIdOf, profileName, readProfileConfig } from '../../profiles/profileNames.ts'
import { CLAUDE_PROFILES } from '../../profiles/profileSupports.ts'
import { ContextWindowsEditor } from '../../shared/ContextWindowsEditor.tsx'
import { PanelSection, Warning } from '../../shared/panelParts.tsx'
import { usePendingAction } from '../../shared/usePendingAction.ts'
import type { AgentPanelProps } from '../agentPanelProps.ts'
import { ClaudeProfileEditor } from './ClaudeProfileEditor.tsx'

export function ClaudeSettingsPanel(props: AgentPanelProps) {
  const { agentKind, wslDistros } = props
  const profileId = profileIdOf(agentKind)
  // The hook runs even without a profile id, because React needs the same hooks in the same order
  // on every render. An undefined configuration still shows the context window editor below; only
  // one with a local route hides it.
  const config = readProfileConfig(parseClaudeProfileConfig, useAgentProfile(profileId))
  return (
    <div className="space-y-6">
      <ChromeIntegrationToggle agentKind={agentKind} />
      {!config?.local && (
        <ContextWindowsEditor
          agentKind={agentKind}
          wslDistros={wslDistros}
          rules={CLAUDE_CONTEXT_WINDOWS}
          description={t(
            'The sizes available in threads. Claude compacts the conversation before it reaches the limit.',
          )}
        />
      )}
      {profileId ? (
        <ProfileGate agentKind={agentKind}>
          {(instance) => <ClaudeProfile instance={instance} config={config} />}
        </ProfileGate>
      ) : (
        <AgentProfileList support={CLAUDE_PROFILES} {...props} />
      )}
    </div>
  )
}

function ChromeIntegrationToggle({ agentKind }: { agentKind: string }) {
  const host = useAgentHostAdapter()
  // A missing setting counts as on. Only a stored `false` turns the switch off.
  const isOn = useAgentKindSettings(agentKind).chromeIntegration !== false
  const canEdit = useCanEditAgentSettings()
  // While a save is pending, `saving` is defined and the switch is disabled, so a second change
  // can't overtake the first.
  const [saving, run] = usePendingAction()
  return (
    <SettingsRow
      title={t('Chrome integration')}
      description={t("Lets Claude work in your browser if you've set up its Chrome extension.")}
    >
      <SwitchLabel
        aria-label={t('Chrome integration')}
        isSelected={isOn}
        isDisabled={!canEdit || saving !== undefined}
        onChange={(chromeIntegration) =>
          run('save', () =>
            host.saveAgentSettings(agentKind, { chromeIntegration }, { requireSuccess: true }),
          )
        }
      />
    </SettingsRow>
  )
}

/**
 * Picks one of three views. The check for a missing configuration must come first, because the
 * later branches read `config.local`. A local route gets its own card instead of the editor, and
 * `configWith` replaces only `local`, so the other fields of the configuration survive a change of
 * route.
 */
function ClaudeProfile({
  instance,
  config,
}: {
  instance: AgentProfile
  config: ClaudeProfileConfig | undefined
}) {
  if (!config)
    return <Warning>{t("This profile's settings can't be read. Remove it and add it again.")}</Warning>
  if (!config.local) return <ClaudeProfileEditor instance={instance} config={config} />
  return (
    <PanelSection title={t('Local model')} description={t('This profile runs on a local model.')}>
      <LocalRouteCard
        instance={instance}
        route={config.local}
        support={CLAUDE_PROFILES}
        configWith={(local) => ({ ...config, local })}
        moreLines={[[t('Profile'), profileName(instance)]]}
      />
    </PanelSection>
  )
}
