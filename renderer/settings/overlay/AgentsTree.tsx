/*
 * Draws the "Agents" entry of the settings sidebar and, while one of its pages is open, the rows
 * below it. The agents are those of the machine selected in the settings, and `nestAgents` groups
 * some of them below others. Each agent's row is a `SectionButton` whose section id is derived
 * from the agent's kind. The collapsed sidebar, called the rail here, uses the same structure
 * without indentation and with full labels.
 */
import { ChevronRight, TriangleAlert } from 'lucide-react'
import { Fragment } from 'react'
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { t } from '../../frame/text/t.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { FooterButton } from '../../sidebar/footer/FooterButton.tsx'
import { useSelectedSettingsMachine } from '../agents/machines/useSettingsMachines.ts'
import { settingsSectionEntry, settingsSectionLabel } from '../sectionList.tsx'
import { agentSectionId, isInAgentsTree } from '../sections.ts'
import { useInstalledAgents } from '../useInstalledAgents.ts'
import { labelUnderParent, nestAgents } from './nestAgents.ts'
import { SectionButton } from './SectionButton.tsx'
import { preloadSettingsPage } from './sectionPages.ts'
import type { SectionLinkProps } from './SettingsSidebar.tsx'

type Props = SectionLinkProps & { isRail: boolean }

/**
 * The "Agents" entry in the sidebar of the settings. While one of its pages is open, it lists them: two
 * general ones, and one for each installed agent.
 */
export function AgentsTree(props: Props) {
  const { isRail, activeSection, onSectionChange } = props
  // The tree has no open state of its own. It follows the active section, so pressing the open
  // entry closes it by going to `general`.
  const isOpen = isInAgentsTree(activeSection)
  const { ref } = useSelectedSettingsMachine()
  // Both hooks below must get the same key, so that the disabled kinds and the installed agents
  // describe the same machine. A closed tree passes `undefined` even if a remote machine is
  // selected.
  const hostKey = isOpen && ref.host === 'remote' ? ref.desktopId : undefined
  const { installedAgents, attentionAgentKinds } = useInstalledAgents(hostKey)
  const disabledKinds = useHostSetting(hostKey, 'disabledAgents')
  const { icon, label } = settingsSectionEntry('agents')
  // Without an installed agent, the entry opens the `agents` page instead of the general settings
  // for agents.
  const firstPage = installedAgents.length > 0 ? 'agentsGeneral' : 'agents'
  const indented = `flex flex-col gap-px ${isRail ? '' : 'ps-4'}`
  // A top-level agent passes no `shortLabel` and keeps its full label. On the rail a nested agent
  // does too, because no indentation shows its parent there.
  const agentButton = (agent: AgentStatus, shortLabel = agent.label) => (
    <AgentButton
      key={agent.kind}
      {...props}
      agent={agent}
      label={isRail ? agent.label : shortLabel}
      isOff={disabledKinds.includes(agent.kind)}
      needsSignIn={attentionAgentKinds.has(agent.kind)}
    />
  )
  // On the rail, the entry is highlighted for all pages of the tree. In the wide sidebar, it is
  // highlighted only for `agents`, because the other pages have their own rows below.
  return (
    <>
      <FooterButton
        form={isRail ? 'right' : 'row'}
        icon={icon}
        label={label}
        isActive={isRail ? isOpen : activeSection === 'agents'}
        suffix={
          <ChevronRight
            aria-hidden
            className={`me-1 size-3.5 transition-transform ${isOpen ? 'rotate-90' : ''}`}
          />
        }
        onPreload={() => preloadSettingsPage(firstPage)}
        onPress={() => onSectionChange(isOpen ? 'general' : firstPage)}
      />
      {isOpen && (
        <div data-agents-tree role="group" aria-label={t('Installed agents')} className={indented}>
          <SectionButton
            {...props}
            entry={{
              ...settingsSectionEntry('agentsGeneral'),
              ...(!isRail && { label: settingsSectionLabel('general') }),
            }}
          />
          <SectionButton {...props} entry={settingsSectionEntry('acpRegistry')} />
          {nestAgents(installedAgents).map(({ agent, children }) => (
            <Fragment key={agent.kind}>
              {agentButton(agent)}
              {children.length > 0 && (
                <div className={`${indented} text-xs`}>
                  {children.map((child) => agentButton(child, labelUnderParent(child.label, agent.label)))}
                </div>
              )}
            </Fragment>
          ))}
        </div>
      )}
    </>
  )
}

type AgentButtonProps = Props & { agent: AgentStatus; label: string; isOff: boolean; needsSignIn: boolean }

function AgentButton({ agent, label, isOff, needsSignIn, ...props }: AgentButtonProps) {
  // The mark is also drawn over the icon on the rail, because a collapsed row shows only its icon
  // and not the suffix.
  const warning = (className: string) =>
    needsSignIn && (
      <TriangleAlert role="img" aria-label={t('Needs sign-in')} className={`text-warning ${className}`} />
    )
  const icon = (
    <span className="relative grid">
      <AgentProviderIcon
        kind={agent.kind}
        icon={agent.icon}
        fallbackLabel={label}
        className={isOff ? 'opacity-35' : ''}
      />
      {props.isRail && warning('absolute -top-1 -right-1 size-2.5!')}
    </span>
  )
  // In the wide sidebar, the row of a disabled agent is faded to 50 % on top of the icon's 35 %,
  // which leaves the icon at about 17 %. The rail fades only the icon, so the sign-in mark on it
  // stays clear.
  return (
    <div className={`flex flex-col ${isOff && !props.isRail ? 'opacity-50' : ''}`}>
      <SectionButton
        {...props}
        entry={{ id: agentSectionId(agent.kind), icon, label }}
        suffix={warning('me-1 size-3.5')}
      />
    </div>
  )
}
