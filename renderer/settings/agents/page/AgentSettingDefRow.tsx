/*
 * Renders one declared setting as a switch or a select, reading its value and writing changes
 * through the host adapter from context. The common props are built once, so both controls save
 * and report failures in the same way.
 */
import type { AgentSettingDef } from '../../../contracts/records/agents/capabilities.ts'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import {
  useAgentHostAdapter,
  useAgentKindSettings,
  useCanEditAgentSettings,
} from '../host/agentHostContext.tsx'

/** A setting that the host declares for the agent. */
export function AgentSettingDefRow({ agentKind, def }: { agentKind: string; def: AgentSettingDef }) {
  const host = useAgentHostAdapter()
  // The default replaces only null or undefined, so a stored false stays false even if the default
  // is true.
  const value = useAgentKindSettings(agentKind)[def.key] ?? def.default
  const control = {
    'aria-label': def.label,
    isDisabled: !useCanEditAgentSettings(),
    onChange: (next: boolean | string) =>
      void host.setAgentSetting(agentKind, def.key, next).catch(showFailure),
  }
  return (
    <SettingsRow title={def.label} description={def.description}>
      {def.type === 'toggle' ? (
        <SwitchLabel {...control} isSelected={value === true} />
      ) : (
        <Select {...control} className="min-w-40 max-w-full" options={def.options} value={String(value)} />
      )}
    </SettingsRow>
  )
}
