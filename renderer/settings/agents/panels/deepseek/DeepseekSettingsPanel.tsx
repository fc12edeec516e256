/*
 * Offers the DeepSeek settings that the reporting hosts make use of: an editor for model
 * providers, and a section of advanced switches, choices and numbers. Each part is hidden when the
 * statuses mark its settings as unused, and a hint takes their place if nothing is left. The
 * advanced fields are produced by three small builders that read one settings object and save
 * single keys through the same `save` function. A reset writes the defaults and also mounts the
 * number fields again, since those can hold input that isn't saved yet.
 */
import { useState } from 'react'
import { ignoreFailure } from '../../../../contracts/helpers/ignoreFailure.ts'
import {
  type DeepseekNumberKey,
  type DeepseekSettingKey,
  DEEPSEEK_DEFAULTS,
  DEEPSEEK_NUMBER_LIMITS,
  DEEPSEEK_SETTING_KEYS,
  MODEL_PROVIDERS_KEY,
  hasCustomDeepseekSettings,
  parseDeepseekNumber,
  readDeepseekSettings,
} from '../../../../contracts/records/agents/deepseekSettings.ts'
import type { AgentSettings } from '../../../../contracts/settings/machineSettings.ts'
import { SwitchLabel } from '../../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { SettingsGroup, SettingsRow } from '../../../../frame/controls/SettingsForm.tsx'
import {
  useAgentHostAdapter,
  useAgentKindSettings,
  useCanEditAgentSettings,
} from '../../host/agentHostContext.tsx'
import { CustomModelProvidersEditor } from '../../shared/CustomModelProvidersEditor.tsx'
import { ManageInEnvironmentRow } from '../../shared/ManageInEnvironmentRow.tsx'
import { CollapsibleSection, Hint, NumberRow, PanelSelectRow, ResetButton } from '../../shared/panelParts.tsx'
import type { AgentPanelProps } from '../agentPanelProps.ts'

export function DeepseekSettingsPanel({ agentKind, statuses, wslDistros }: AgentPanelProps) {
  const host = useAgentHostAdapter()
  const rediscover = () => ignoreFailure(host.rediscoverAgents(wslDistros, { agentKinds: [agentKind] }))
  // Merges the unused keys of all environments, so a key counts as unused as soon as one of them
  // reports it.
  const unused = new Set(statuses.flatMap(({ unusedSettings = [] }) => unusedSettings))
  const hasProviders = !unused.has(MODEL_PROVIDERS_KEY)
  // One setting that is in use is enough to show the whole advanced section, including the fields
  // for settings that aren't.
  const hasSettings = !DEEPSEEK_SETTING_KEYS.every((key) => unused.has(key))
  if (!hasProviders && !hasSettings)
    return <Hint>{t('On this host, DeepSeek uses the settings in its own configuration.')}</Hint>
  return (
    <div className="space-y-6">
      {hasProviders && (
        <ManageInEnvironmentRow
          agentKind={agentKind}
          statuses={statuses}
          title={t('Model providers')}
          description={t('More services that provide models for DeepSeek.')}
        >
          {(env) => <CustomModelProvidersEditor agentKind={agentKind} env={env} onChanged={rediscover} />}
        </ManageInEnvironmentRow>
      )}
      {hasSettings && <DeepseekAdvancedSettings agentKind={agentKind} />}
    </div>
  )
}

/**
 * Stands for the empty string in the select menus, where the unset choice needs an id of its own.
 * It is translated in both directions in `select` and must never be saved or match the id of a
 * real option.
 */
const UNSET = '__unset__'

function DeepseekAdvancedSettings({ agentKind }: Pick<AgentPanelProps, 'agentKind'>) {
  const host = useAgentHostAdapter()
  const settings = readDeepseekSettings(useAgentKindSettings(agentKind))
  const isDisabled = !useCanEditAgentSettings()
  // Incremented by a reset. Part of the React keys of the fields, so that a reset also discards unsaved
  // input.
  const [resets, setResets] = useState(0)
  // Callers pass just the keys that change. The promise isn't returned, so they can't wait for the
  // result, and a failure appears as a message.
  const save = (values: AgentSettings) =>
    void host.saveAgentSettings(agentKind, values, { requireSuccess: true }).catch(showFailure)

  // The unsaved input is dropped at once, whether or not the save then succeeds. Switches and
  // menus need no such step, because they show the stored settings directly.
  function reset() {
    setResets(resets + 1)
    save(DEEPSEEK_DEFAULTS)
  }

  // The builders are called as plain functions, not rendered as components. A component defined in
  // here would be a new type on every render, and its fields would lose focus and input.
  const toggle = (key: DeepseekSettingKey, title: string, description: string) => (
    <SettingsRow title={title} description={description}>
      <SwitchLabel
        aria-label={title}
        isSelected={settings[key] === true}
        isDisabled={isDisabled}
        onChange={(isOn) => save({ [key]: isOn })}
      />
    </SettingsRow>
  )

  // The given options are spread after the default entry, so a caller can rename it. The fetch
  // provider passes `UNSET` with "Directly", which replaces the word "Default" and keeps the first
  // position.
  const select = (
    key: DeepseekSettingKey,
    title: string,
    description: string,
    options: Record<string, string>,
  ) => (
    <PanelSelectRow
      title={title}
      description={description}
      options={Object.entries({ [UNSET]: t('Default'), ...options }).map(([id, label]) => ({ id, label }))}
      value={String(settings[key]) || UNSET}
      isDisabled={isDisabled}
      onChange={(id) => save({ [key]: id === UNSET ? '' : id })}
    />
  )

  // The reset count in the key makes React replace the field: `webSearchCount:0` becomes
  // `webSearchCount:1`, and a half-typed number is gone. The placeholder is shown while the stored
  // value is empty.
  const number = (key: DeepseekNumberKey, placeholder: string, title: string, description: string) => (
    <NumberRow
      key={`${key}:${resets}`}
      title={title}
      description={description}
      value={String(settings[key])}
      placeholder={placeholder}
      isDisabled={isDisabled}
      onCommit={(text) => {
        // Empty text is valid and unsets the number. Other text must pass the parser for this key,
        // and is then saved as text, not as a number. A rejected value saves nothing, and the
        // message names the limits of this key.
        if (text === '' || parseDeepseekNumber(key, text) !== undefined) save({ [key]: text })
        else
          toast.warning(
            t('Enter a whole number from {min, number} to {max, number}.', DEEPSEEK_NUMBER_LIMITS[key]),
          )
      }}
    />
  )

  // The reset button stays disabled while the settings hold nothing custom, so it can't be used to
  // discard input that hasn't been saved.
  return (
    <CollapsibleSection
      title={t('Advanced')}
      description={t('Tools, the web, limits and logs.')}
      actions={
        <ResetButton
          label={t('Reset advanced settings')}
          isDisabled={isDisabled || !hasCustomDeepseekSettings(settings)}
          onPress={reset}
        />
      }
    >
      <SettingsGroup title={t('Tools')}>
        {toggle('codeMode', t('Code mode'), t('Calls tools from code that it writes.'))}
        {toggle('applyPatch', t('Apply patches'), t('Edits files with patches.'))}
        {toggle('readBeforeEdit', t('Read before editing'), t('Has to read a file before changing it.'))}
        {toggle('sessionSearch', t('Session search'), t('Searches its earlier sessions.'))}
        {toggle('ralphLoop', t('Ralph loop'), t('Keeps working on a task until it is done.'))}
        {toggle('officeTools', t('Office tools'), t('Reads and writes documents and spreadsheets.'))}
        {toggle(
          'subagentInterrupt',
          t('Interrupt sub-agents'),
          t('Can stop a sub-agent that is still working.'),
        )}
      </SettingsGroup>
      <SettingsGroup title={t('Web')}>
        {select('webSearchProvider', t('Search provider'), t('The service that answers web searches.'), {
          'deepseek-search-api': t('DeepSeek search API'),
          'deepseek-official': t('DeepSeek official'),
        })}
        {select('webFetchProvider', t('Fetch provider'), t('The service that fetches web pages.'), {
          [UNSET]: t('Directly'),
          'deepseek-fetch-api': t('DeepSeek fetch API'),
        })}
        {select('webBilling', t('Billing'), t('What searches and fetches are billed to.'), {
          account: t('Account'),
          'api-key': t('API key'),
        })}
        {number('webSearchCount', '10', t('Results'), t('Per search.'))}
      </SettingsGroup>
      <SettingsGroup title={t('Limits')}>
        {number('maxSubagentDepth', '1', t('Sub-agent depth'), t('Set to 0 to use no sub-agents.'))}
        {number('maxActiveSubagents', '8', t('Maximum sub-agents at once'), t('Per thread.'))}
        {number('maxParallelToolCalls', '10', t('Maximum tool calls at once'), t('Per step.'))}
        {number('shellTimeoutSeconds', '60', t('Time limit for commands'), t('In seconds.'))}
      </SettingsGroup>
      <SettingsGroup title={t('Privacy')}>
        {toggle('uploadSessionLog', t('Upload session logs'), t('Sends session logs to DeepSeek.'))}
      </SettingsGroup>
    </CollapsibleSection>
  )
}
