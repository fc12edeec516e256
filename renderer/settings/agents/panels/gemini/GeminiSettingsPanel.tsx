/*
 * Shows either the list of Gemini profiles or the editor of one profile, depending on whether
 * `agentKind` contains a profile id. `ProfileGate` supplies the profile, whose configuration is
 * parsed on each render and passed to the home folder editor.
 */
import { parseGeminiProfileConfig } from '../../../../contracts/records/agents/agentProfileConfig.ts'
import { t } from '../../../../frame/text/t.ts'
import { AgentProfileList } from '../../profiles/AgentProfileList.tsx'
import { HomeFolderProfileEditor } from '../../profiles/HomeFolderProfileEditor.tsx'
import { ProfileGate } from '../../profiles/ProfileGate.tsx'
import { profileIdOf, readProfileConfig } from '../../profiles/profileNames.ts'
import { GEMINI_PROFILES, geminiDefaultHomeDir } from '../../profiles/profileSupports.ts'
import type { AgentPanelProps } from '../agentPanelProps.ts'

export function GeminiSettingsPanel({ agentKind, onOpenProfile }: AgentPanelProps) {
  if (!profileIdOf(agentKind))
    return <AgentProfileList support={GEMINI_PROFILES} onOpenProfile={onOpenProfile} />
  return (
    <ProfileGate agentKind={agentKind}>
      {(instance) => {
        // A configuration that can't be read still opens the editor, which then gets the default
        // folder of this profile and the invalid mark.
        const config = readProfileConfig(parseGeminiProfileConfig, instance)
        return (
          <HomeFolderProfileEditor
            instance={instance}
            description={t('Gemini keeps the sign-in and sessions of this profile in its home folder.')}
            homeDir={config?.homeDir ?? geminiDefaultHomeDir(instance.id)}
            isInvalid={!config}
          />
        )
      }}
    </ProfileGate>
  )
}
