import type { ComponentProps } from 'react'
import { ComputerUseChip, BuiltinToolChip } from '../../composer/attachments/BuiltinToolChip.tsx'
import { BUILTIN_AGENT_TOOL_TOGGLES } from '../../composer/builtinAgentTools.ts'
import { isModeToggleControl } from '../../composer/controls/controlFacts.ts'
import { ComposerAddMenu } from '../../composer/menus/ComposerAddMenu.tsx'
import type { ComposerControl } from '../../composer/types.ts'
import { t } from '../../frame/text/t.ts'
import type { DraftSelectionState } from './useDraftSelection.ts'
import type { DraftTools } from './useDraftTools.ts'

type Props = {
  machineKey: string
  tools: DraftTools
  controls: readonly ComposerControl[]
  onPickFiles: (() => void) | undefined
  experiment: ComponentProps<typeof ComposerAddMenu>['experiment']
}

export function DraftAddMenu({ machineKey, tools, controls, onPickFiles, experiment }: Props) {
  const { builtIn, computerUse, servers, isFixed } = tools
  return (
    <ComposerAddMenu
      machineKey={machineKey}
      showFileOption={onPickFiles !== undefined}
      onPickFiles={onPickFiles}
      experiment={experiment}
      planControl={controls.find(isModeToggleControl)}
      mcpServers={builtIn}
      computerUse={computerUse}
      customMcpServers={servers}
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
