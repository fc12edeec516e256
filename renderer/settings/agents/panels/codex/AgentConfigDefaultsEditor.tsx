/*
 * Edits the defaults that Codex uses for sub-agents and for planning. Two sources meet here: the
 * values saved in this panel and those the host reports from the agent's own configuration. A
 * value set here takes precedence in the descriptions, and an empty text means that nothing is
 * set. There is no draft, so choosing an option or committing a valid number saves at once. The
 * select rows get their props from `choiceOf`, which uses `describe` to tell the user where the
 * effective value comes from.
 */
import { effortLabel } from '../../../../agents/modelLabels.ts'
import { isVersionNewer } from '../../../../agents/runs/versions.ts'
import {
  CODEX_AGENT_DEFAULT_KEYS,
  CODEX_FURTHER_EFFORT_KEY,
  CODEX_MAX_SUBAGENTS_KEY,
  CODEX_MAX_SUBAGENTS_LIMIT,
  CODEX_PARENT_EFFORT_KEY,
  CODEX_PARENT_MODEL_KEY,
  CODEX_SUBAGENT_EFFORT_KEY,
  CODEX_SUBAGENT_MODEL_KEY,
  parseMaxSubagents,
} from '../../../../contracts/records/agents/codexDefaults.ts'
import type { AgentSettings } from '../../../../contracts/settings/machineSettings.ts'
import type { SelectOption } from '../../../../frame/controls/select/selectOption.ts'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import {
  useAgentHostAdapter,
  useAgentKindSettings,
  useCanEditAgentSettings,
} from '../../host/agentHostContext.tsx'
import {
  CollapsibleSection,
  NumberRow,
  PanelSelectRow,
  ResetButton,
  Warning,
} from '../../shared/panelParts.tsx'
import { useLoaded } from '../../../../frame/util/useLoaded.ts'
import type { AgentPanelProps } from '../agentPanelProps.ts'

/**
 * Stands for "nothing set" in the select rows. It is never saved: `choiceOf` turns it into an
 * empty text on saving and back again for display.
 */
const DEFAULT_OPTION_ID = '__default__'
/** The first version of Codex that supports defaults for sub-agents. */
const OLDEST_VERSION = '0.145.0'

export function AgentConfigDefaultsEditor({
  agentKind,
  statuses,
}: Pick<AgentPanelProps, 'agentKind' | 'statuses'>) {
  const host = useAgentHostAdapter()
  const settings = useAgentKindSettings(agentKind)
  const isDisabled = !useCanEditAgentSettings()
  const configured = useConfiguredDefaults(agentKind)
  // If no status has this exact kind, the first one supplies the models, efforts and version.
  // Without any status the lists below are empty.
  const status = statuses.find(({ kind }) => kind === agentKind) ?? statuses[0]
  const { models = [], efforts = [], modelEfforts = {} } = status?.capabilities ?? {}
  // Reads a missing or non-text setting as an empty text, so callers need to handle only one form
  // of "not set".
  const valueOf = (key: string) => (typeof settings[key] === 'string' ? settings[key] : '')
  // Callers don't wait for the result. The catch is needed because a failed save would otherwise
  // go unnoticed by the user.
  const save = (values: AgentSettings) =>
    void host.saveAgentSettings(agentKind, values, { requireSuccess: true }).catch(showFailure)

  // With `high` set here and `low` configured, the text says that `low` is replaced. If both are
  // `high`, it says only that the value is set here. With nothing set here, it names the
  // configured value, or uses the fallback if there is none.
  function describe(key: string, fallback: string): string {
    const [value, configValue] = [valueOf(key), configured[key]]
    if (value && configValue && value !== configValue)
      return t("Replaces {configValue} from the agent's own configuration.", { configValue })
    if (value) return t('Set here.')
    return configValue ? t("{configValue}, from the agent's own configuration.", { configValue }) : fallback
  }

  function choiceOf(
    key: string,
    options: readonly SelectOption[],
    fallback: string,
    more?: (id: string) => AgentSettings,
  ) {
    const value = valueOf(key)
    // Keep a stored choice in the list even if the agent no longer offers it.
    const stored = value && !options.some(({ id }) => id === value) ? [{ id: value, label: value }] : []
    // The spread of `more` comes last, so a choice can change a dependent setting in the same
    // save. It receives the raw option id, which may be the default one.
    return {
      description: describe(key, fallback),
      options: [{ id: DEFAULT_OPTION_ID, label: t('Default') }, ...options, ...stored],
      value: value || DEFAULT_OPTION_ID,
      isDisabled,
      onChange: (id: string) => save({ [key]: id === DEFAULT_OPTION_ID ? '' : id, ...more?.(id) }),
    }
  }

  // Clears the stored sub-agent effort if the newly chosen model is known not to support it. With
  // `xhigh` stored and a model that lists `low` and `high`, the effort is reset. The comparison
  // with `false` matters: a model without a list, or the default option, gives `undefined` and
  // leaves the effort alone.
  function dropUnknownEffort(model: string): AgentSettings {
    const effort = valueOf(CODEX_SUBAGENT_EFFORT_KEY)
    return effort && modelEfforts[model]?.includes(effort) === false
      ? { [CODEX_SUBAGENT_EFFORT_KEY]: '' }
      : {}
  }

  // An empty text is valid and removes the setting. Other input is saved as the text itself, not
  // as the parsed number, because `valueOf` accepts only text. Rejected input saves nothing.
  function commitMaximum(text: string) {
    if (text === '' || parseMaxSubagents(text)) save({ [CODEX_MAX_SUBAGENTS_KEY]: text })
    else
      toast.warning(
        t('Enter a whole number from {min, number} to {max, number}.', {
          min: 1,
          max: CODEX_MAX_SUBAGENTS_LIMIT,
        }),
      )
  }

  const effortOptions = (ids: readonly string[]) => ids.map((id) => ({ id, label: effortLabel(id) }))
  // These come from the agent's configuration alone and serve only to name what a sub-agent
  // inherits.
  const { [CODEX_PARENT_MODEL_KEY]: parentModel, [CODEX_PARENT_EFFORT_KEY]: parentEffort } = configured
  // Takes the first three-part number from the reported text, so `codex 0.144.2` gives `0.144.2`.
  // If there is none, no version warning appears.
  const version = /\d+\.\d+\.\d+/.exec(status?.version ?? '')?.[0]
  const agentDecides = t('Codex decides.')

  // The efforts offered for sub-agents follow the stored sub-agent model and fall back to the
  // general list if that model has none. Reset clears all the keys in one save and is disabled
  // while none of them is set.
  return (
    <CollapsibleSection
      title={t('Sub-agents and planning')}
      description={t(
        "For new threads. Anything you don't set here comes from the agent's own configuration.",
      )}
      actions={
        <ResetButton
          label={t('Reset sub-agents and planning')}
          isDisabled={isDisabled || !CODEX_AGENT_DEFAULT_KEYS.some(valueOf)}
          onPress={() => save(Object.fromEntries(CODEX_AGENT_DEFAULT_KEYS.map((key) => [key, ''])))}
        />
      }
    >
      {version && isVersionNewer(OLDEST_VERSION, version) && (
        <Warning>{t('Codex {version} may ignore these settings. Update it.', { version })}</Warning>
      )}
      <PanelSelectRow
        title={t('Sub-agent model')}
        {...choiceOf(
          CODEX_SUBAGENT_MODEL_KEY,
          models.map(({ id, label }) => ({ id, label })),
          parentModel
            ? t('Same as the main agent: {parentModel}.', { parentModel })
            : t('Same as the main agent.'),
          dropUnknownEffort,
        )}
      />
      <PanelSelectRow
        title={t('Sub-agent effort')}
        {...choiceOf(
          CODEX_SUBAGENT_EFFORT_KEY,
          effortOptions(modelEfforts[valueOf(CODEX_SUBAGENT_MODEL_KEY)] ?? efforts),
          parentEffort
            ? t('Same as the main agent: {parentEffort}.', { parentEffort })
            : t('Same as the main agent.'),
        )}
      />
      <NumberRow
        title={t('Maximum sub-agents at once')}
        description={describe(CODEX_MAX_SUBAGENTS_KEY, agentDecides)}
        value={valueOf(CODEX_MAX_SUBAGENTS_KEY)}
        placeholder={configured[CODEX_MAX_SUBAGENTS_KEY] ?? t('Default')}
        isDisabled={isDisabled}
        onCommit={commitMaximum}
      />
      <PanelSelectRow
        title={t('Effort while planning')}
        {...choiceOf(CODEX_FURTHER_EFFORT_KEY, effortOptions(efforts), agentDecides)}
      />
    </CollapsibleSection>
  )
}

/**
 * Returns an empty record while there is no loaded value, so the rows show their fallback texts
 * until then. The key combines host and agent kind, since the configuration depends on both, and
 * is `false` while the host is offline.
 */
function useConfiguredDefaults(agentKind: string): Readonly<Record<string, string>> {
  const { key, isOnline, callProcedure } = useAgentHostAdapter()
  const load = () => callProcedure('getAgentConfigDefaults', { agentKind })
  return useLoaded(isOnline && [key, agentKind], load).value?.defaults ?? {}
}
