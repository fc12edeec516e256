/*
 * Renders the Codex settings in one of two forms, chosen by whether the agent kind carries a
 * profile id. Without an id, it shows the context window sizes, the configuration defaults and the
 * profile list. With one, `ProfileGate` supplies the profile record and the editor below parses
 * its configuration before it shows any field. A local route in that configuration then switches
 * the editor from the home folder to a route card.
 */
import type { AgentProfile } from '../../../../contracts/records/agents/agentProfile.ts'
import { parseCodexProfileConfig } from '../../../../contracts/records/agents/agentProfileConfig.ts'
import { CODEX_CONTEXT_WINDOWS } from '../../../../contracts/records/agents/contextWindows.ts'
import { t } from '../../../../frame/text/t.ts'
import { AgentProfileList } from '../../profiles/AgentProfileList.tsx'
import { HomeFolderProfileEditor } from '../../profiles/HomeFolderProfileEditor.tsx'
import { LocalRouteCard } from '../../profiles/LocalRouteCard.tsx'
import { ProfileGate } from '../../profiles/ProfileGate.tsx'
import { profileIdOf, readProfileConfig } from '../../profiles/profileNames.ts'
import { CODEX_PROFILES } from '../../profiles/profileSupports.ts'
import { ContextWindowsEditor } from '../../shared/ContextWindowsEditor.tsx'
import { Warning } from '../../shared/panelParts.tsx'
import type { AgentPanelProps } from '../agentPanelProps.ts'
import { AgentConfigDefaultsEditor } from './AgentConfigDefaultsEditor.tsx'

export function CodexSettingsPanel(props: AgentPanelProps) {
  const { agentKind, wslDistros, statuses } = props
  if (profileIdOf(agentKind))
    return (
      <ProfileGate agentKind={agentKind}>
        {(instance) => <CodexProfileEditor instance={instance} />}
      </ProfileGate>
    )
  return (
    <div className="space-y-6">
      <ContextWindowsEditor
        agentKind={agentKind}
        wslDistros={wslDistros}
        rules={CODEX_CONTEXT_WINDOWS}
        description={t('The sizes available in threads. The model must support them.')}
      />
      <AgentConfigDefaultsEditor agentKind={agentKind} statuses={statuses} />
      <AgentProfileList support={CODEX_PROFILES} {...props} />
    </div>
  )
}

function CodexProfileEditor({ instance }: { instance: AgentProfile }) {
  // A falsy result ends the render with a warning, so the code below can rely on a parsed
  // configuration and never saves over one that it couldn't read.
  const config = readProfileConfig(parseCodexProfileConfig, instance)
  if (!config)
    return <Warning>{t("This profile's settings can't be read. Remove it and add it again.")}</Warning>
  // `local` decides the description, the home folder and the route card together. With a route,
  // `homeDir` is withheld from the editor but stays in `config`, and `configWith` spreads `config`
  // first, so a changed route keeps the other parsed fields.
  const { local, homeDir } = config
  return (
    <div className="space-y-3">
      <HomeFolderProfileEditor
        instance={instance}
        description={
          local
            ? t('This profile runs on a local model.')
            : t('Codex keeps the sign-in and sessions of this profile in its home folder.')
        }
        homeDir={local ? undefined : homeDir}
      />
      {local && (
        <LocalRouteCard
          instance={instance}
          route={local}
          support={CODEX_PROFILES}
          configWith={(route) => ({ ...config, local: route })}
        />
      )}
    </div>
  )
}
