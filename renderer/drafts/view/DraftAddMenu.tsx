/*
 * Connects a draft's tools with the shared parts of the composer: the menu for adding files and
 * tools, and the chips for the tools that are turned on.
 */
import type { ComponentProps } from 'react'
import { ComputerUseChip, BuiltinToolChip } from '../../composer/attachments/BuiltinToolChip.tsx'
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

/**
 * Without `onPickFiles`, the menu has no file option. The plan control is the first mode toggle
 * among the controls, or undefined if there is none.
 */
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
      readOnlyCaption={isFixed ? t('This agent uses the MCP servers from its own settings.') : undefined}
    />
  )
}

/**
 * Returns chips for the attachment bar: the tools that the user has turned on for this draft, if its agent
 * supports them.
 */
export function draftToolChips({ tools }: DraftSelectionState, { builtIn, computerUse }: DraftTools) {
  // The draft's own `tools` decide which chips appear, and `builtIn` supplies their descriptors. A
  // tool that is turned on but absent from `builtIn` gets no chip.
  const chips = builtIn
    .filter(({ descriptor }) => tools[descriptor.configKey])
    .map(({ descriptor, onToggle }) => (
      <BuiltinToolChip key={descriptor.configKey} descriptor={descriptor} onRemove={() => onToggle(false)} />
    ))
  // Being enabled isn't enough: if computer use isn't visible for this draft, it gets no chip
  // either.
  if (computerUse.visible && computerUse.enabled)
    chips.push(<ComputerUseChip key="computerUse" onRemove={() => computerUse.onToggle(false)} />)
  // Returns undefined instead of an empty array, so the caller can tell that there is nothing to
  // show.
  return chips.length > 0 ? chips : undefined
}
