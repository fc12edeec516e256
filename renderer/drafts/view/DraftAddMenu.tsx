import type { ComponentProps } from 'react'
import { ComputerUseChip, BuiltinToolChip } from '../../composer/attachments/BuiltinToolChip.tsx'
import {
  BUILTIN_AGENT_TOOL_TOGGLES,
  computerUseLaunchMode,
  usesAgentSettingsMcpConfig,
} from '../../composer/builtinAgentTools.ts'
import { useComposerBrowserKinds } from '../../composer/clientContextCapture.ts'
import { isModeToggleControl } from '../../composer/controls/controlFacts.ts'
import { buildMcpServerToggles } from '../../composer/menus/buildMcpServerToggles.ts'
import { ComposerAddMenu } from '../../composer/menus/ComposerAddMenu.tsx'
import type { ComposerControl } from '../../composer/types.ts'
import { McpServerConfigSchema } from '../../contracts/records/extensions/mcpServer.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import type { DraftSelectionState } from './useDraftSelection.ts'

type Props = {
  project: Project
  choice: DraftSelectionState
  controls: readonly ComposerControl[]
  onPickFiles: (() => void) | undefined
  experiment: ComponentProps<typeof ComposerAddMenu>['experiment']
}

/** An agent gets its tools when it starts, so this is where they are chosen. */
export function DraftAddMenu({ project, choice, controls, onPickFiles, experiment }: Props) {
  const { agent, tools, patch } = choice
  const { location } = project
  const mode = choice.selection?.presentationMode ?? 'gui'
  const browsers: readonly string[] = useComposerBrowserKinds()
  const ownServers = useSharedSettingsStore((settings) => settings.mcpServers)
  const enabledByDefault = useSharedSettingsStore((settings) => settings.enabledMcpServers)
  const projectServers = (project.mcpServers ?? []).flatMap(
    (server) => McpServerConfigSchema.safeParse(server).data ?? [],
  )
  const servers = [
    ...ownServers.filter(({ id }) => !projectServers.some((own) => own.id === id)),
    ...projectServers,
  ]
  const isFixed = usesAgentSettingsMcpConfig(agent)
  const offered = BUILTIN_AGENT_TOOL_TOGGLES.filter(
    ({ id, getScope }) =>
      agent &&
      getScope(agent.capabilities, mode, location) === 'launch' &&
      (id === 'crossagents' || browsers.includes(id)),
  )
  return (
    <ComposerAddMenu
      showFileOption={onPickFiles !== undefined}
      onPickFiles={onPickFiles}
      experiment={experiment}
      planControl={controls.find(isModeToggleControl)}
      mcpServers={offered.map((descriptor) => ({
        descriptor,
        enabled: tools[descriptor.configKey] ?? enabledByDefault[descriptor.id] === true,
        onToggle: (isOn) => patch({ [descriptor.configKey]: isOn }),
      }))}
      computerUse={{
        visible:
          agent !== undefined && computerUseLaunchMode(agent.capabilities, mode, location) === 'launch',
        enabled: tools.computerUse === true,
        onToggle: (computerUse) => patch({ computerUse }),
      }}
      customMcpServers={buildMcpServerToggles({
        servers,
        projectServers,
        projectId: project.id,
        projectLocation: location,
        editable: !isFixed,
      })}
      onManageMcpServers={() => usePanelStore.getState().openSettingsSection('mcpServers')}
      readOnly={isFixed}
      readOnlyCaption={isFixed ? t('This agent takes its MCP servers from its own settings.') : undefined}
    />
  )
}

/** For the attachment bar: the tools that were switched on for this draft. */
export function draftToolChips({ tools, patch }: DraftSelectionState) {
  const chips = BUILTIN_AGENT_TOOL_TOGGLES.filter(({ configKey }) => tools[configKey]).map((tool) => (
    <BuiltinToolChip
      key={tool.configKey}
      descriptor={tool}
      onRemove={() => patch({ [tool.configKey]: false })}
    />
  ))
  if (tools.computerUse)
    chips.push(<ComputerUseChip key="computerUse" onRemove={() => patch({ computerUse: false })} />)
  return chips.length > 0 ? chips : undefined
}
