/*
 * Shows the order in which agents are given work, along with the settings that influence it: the
 * selected models, the user's preferences, the learned entries and a written guide. The ranking
 * comes from the host, while the rest is read from the shared settings. Data flows in a circle: an
 * edit changes the shared settings, useCrossagentRouting notices this in its `inputs`, and the
 * host is asked for the ranking again. For that reason the parts of the panel don't need to tell
 * each other about changes.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { buildModelPickRow, distinctSubLabel } from '../../agents/menu/modelPickRows.ts'
import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import type { CrossagentRouting } from '../../contracts/procedures/groups/agents.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import {
  applyDesktopSettingsPatch,
  flushSharedSettings,
  useSharedSettingsStore,
} from '../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { type Message, msg, t } from '../../frame/text/t.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { SettingsGroup } from '../../frame/controls/SettingsForm.tsx'
import { CrossagentMemoryList } from './CrossagentMemoryList.tsx'
import { CrossagentModelPicker } from './CrossagentModelPicker.tsx'
import { describeSelection } from './describeSelection.ts'
import { useEditedText } from '../../settings/widgets/useEditedText.ts'

/**
 * Typed as a record over all sources, so adding a source to the contract is a type error until it
 * has a label here. The messages are only declared at this point; t() turns them into text when a
 * row renders.
 */
const SOURCES: Record<CrossagentRouting['ranked'][number]['source'], Message> = {
  'manual-override': msg('Your preference'),
  'tag-affinity': msg('Good at similar tasks'),
  'crossagent-usage': msg('Often given work'),
  favorite: msg('Favourite'),
  'agent-usage': msg('Often used'),
  'built-in': msg('Default order'),
}

/** Shows which agents receive delegated work, and lets the user influence that. */
export function CrossagentRoutingPanel() {
  const { windows: statuses } = useHostAgentStatusLists(undefined)
  const routing = useCrossagentRouting(statuses)
  const guide = useSharedSettingsStore((settings) => settings.crossagentRoutingGuide)
  const setGuide = useSharedSettingsStore((settings) => settings.setCrossagentRoutingGuide)
  // Spaces and line breaks around the guide are removed before it is stored.
  const guideField = useEditedText(guide, (text) => setGuide(text.trim()))
  // Before the first result arrives both lists are empty, so neither the ranking nor the "Left
  // out" line is shown, and the model picker gets no agents.
  const { providers = [], ranked = [] } = routing ?? {}
  // Agents the host knows but ranks with no model at all. With providers "a", "b" and "c" and
  // ranked entries for "a" and "c", only "b" is named as left out. One ranked model is enough to
  // keep an agent off this line.
  const unranked = providers.filter(({ kind }) => !ranked.some(({ provider }) => provider === kind))
  return (
    <div className="space-y-4">
      <SettingsGroup
        title={
          <span className="flex items-center justify-between gap-2">
            {t('Who gets work')}
            <CrossagentModelPicker
              agents={statuses.filter(({ kind }) => providers.some((one) => one.kind === kind))}
            />
          </span>
        }
        description={t(
          'Agents are chosen in this order, unless the delegating agent asks for a specific one.',
        )}
      >
        {ranked.length > 0 && (
          <ol className="max-h-64 divide-y divide-separator overflow-y-auto">
            {ranked.map((entry) => (
              <RankedRoutingRow
                key={`${entry.provider}/${entry.model.id}`}
                entry={entry}
                statuses={statuses}
              />
            ))}
          </ol>
        )}
        {unranked.length > 0 && (
          <p className="text-xs text-muted">
            {t('Left out: {names}', { names: unranked.map(({ label }) => label).join(', ') })}
          </p>
        )}
        <RoutingOverrides ranked={ranked} />
      </SettingsGroup>
      <SettingsGroup title={t('Learned')} description={t('Agents that did well at certain kinds of tasks.')}>
        <CrossagentMemoryList statuses={statuses} />
      </SettingsGroup>
      <SettingsGroup
        title={t('Guide')}
        description={t('Describe who should do what. Agents read this before they delegate work.')}
      >
        <TextArea
          fullWidth
          rows={4}
          aria-label={t('Guide')}
          placeholder={t('Give reviews to the strongest model, and searches to a fast one.')}
          {...guideField}
        />
      </SettingsGroup>
    </div>
  )
}

/**
 * An entry stands for one model of one agent, so the same agent can appear in several rows. The
 * list key therefore combines the provider and the model id.
 */
type RankedProps = { entry: CrossagentRouting['ranked'][number]; statuses: readonly AgentStatus[] }

/**
 * Shows one place in the ranking. The rank, labels, source and usage come from the host's entry;
 * the statuses only add the sublabel of the model.
 */
function RankedRoutingRow({ entry, statuses }: RankedProps) {
  const { rank, provider, label, model, reasoning, fast, learnedTags, source, usageCount } = entry
  const capabilities = statuses.find(({ kind }) => kind === provider)?.capabilities
  // The ranking and the statuses are loaded separately, so the model may not be found here.
  // `maker` is then undefined, and the details are described from the effort and the fast setting
  // alone.
  const listed = capabilities?.models.find(({ id }) => id === model.id)
  const maker = capabilities && listed && distinctSubLabel(buildModelPickRow(listed, capabilities))
  const detail = describeSelection([maker], {
    effort: reasoning,
    fast,
  })
  return (
    <li className="flex items-center gap-3 py-1.5 text-xs text-muted">
      <span className="w-7 shrink-0 tabular-nums">#{rank}</span>
      <div className="min-w-0 flex-1">
        <p className="truncate text-sm text-foreground">{`${label} · ${model.label}`}</p>
        {detail && <p className="truncate">{detail}</p>}
        {learnedTags.length > 0 && (
          <p className="truncate">
            {learnedTags
              .slice(0, 5)
              .map(({ tag, count }) => `#${tag} (${count})`)
              .join(' · ')}
          </p>
        )}
      </div>
      <div className="shrink-0 text-right">
        <p>{t(SOURCES[source])}</p>
        {usageCount > 0 && (
          <p className="tabular-nums">
            {t('{count, plural, one {used once} other {used # times}}', { count: usageCount })}
          </p>
        )}
      </div>
    </li>
  )
}

/**
 * Lists the preferences stored as routing overrides, each of which ties a set of tags to an agent
 * and model. `ranked` is used only to find readable labels, so a preference is listed even if its
 * agent isn't in the ranking.
 */
function RoutingOverrides({ ranked }: Pick<CrossagentRouting, 'ranked'>) {
  const overrides = useSharedSettingsStore((settings) => settings.crossagentRoutingOverrides)
  // Holds the joined tags of the preference being removed. While it is set, all remove buttons are
  // disabled and only the matching one shows progress, so the panel runs one removal at a time.
  const [busyKey, setBusyKey] = useState<string>()
  if (overrides.length === 0) return null

  // The tags alone tell the host which preference to remove. If the call fails, the list stays as
  // it was and the buttons work again.
  async function remove(tags: string[]): Promise<void> {
    // Joined into a string because arrays are compared by identity: ["review", "ui"] becomes
    // "review ui", which the row can compare with its own tags.
    setBusyKey(tags.join(' '))
    try {
      const rest = await callHost('removeCrossagentRoutingOverride', { tags })
      // The host returns the preferences that remain, and they replace the stored list. This also
      // changes `inputs` in useCrossagentRouting, so the ranking is loaded again.
      applyDesktopSettingsPatch({ crossagentRoutingOverrides: rest })
    } catch (error) {
      showFailure(error, { title: t("The preference wasn't removed.") })
    }
    setBusyKey(undefined)
  }

  return (
    <section aria-label={t('Your preferences')}>
      <h3 className="text-sm font-medium">{t('Your preferences')}</h3>
      <p className="text-xs text-muted">{t('Tell an agent who should do what, and it appears here.')}</p>
      <ul className="divide-y divide-separator">
        {overrides.map(({ tags, agentKind, modelId, effort, fast }) => {
          const tagText = tags.map((tag) => `#${tag}`).join(' + ')
          // Any ranked model of the agent is enough to find its label. "not available" therefore
          // means that the agent has no place in the ranking at all.
          const agent = ranked.find(({ provider }) => provider === agentKind)
          // Needs both the agent and the model id to match. If only the agent is ranked, its label
          // is shown next to the plain model id, without "not available".
          const model = ranked.find((entry) => entry.provider === agentKind && entry.model.id === modelId)
          return (
            <li key={tagText} className="flex items-center gap-2 py-1.5">
              <div className="min-w-0 flex-1 text-xs text-muted">
                <p className="truncate text-sm text-foreground">{tagText}</p>
                <p className="truncate">
                  {describeSelection([agent?.label ?? agentKind, model?.model.label ?? modelId], {
                    effort,
                    fast,
                  })}
                  {!agent && ` · ${t('not available')}`}
                </p>
              </div>
              <IconButton
                size="sm"
                label={t('Remove {tagText}', { tagText })}
                isPending={busyKey === tags.join(' ')}
                isDisabled={busyKey !== undefined}
                onPress={() => void remove(tags)}
              >
                <Trash2 />
              </IconButton>
            </li>
          )
        })}
      </ul>
    </section>
  )
}

/**
 * Loads which agents the host currently chooses for delegated work. Reloads it when a setting that affects
 * this changes. The last result stays visible meanwhile.
 */
function useCrossagentRouting(statuses: readonly AgentStatus[]): CrossagentRouting | undefined {
  // Serialized so that the values are compared by content. An array built in the selector would be
  // a new object each time, whereas equal settings give equal strings. A setting that starts to
  // affect the ranking must be added here, or changing it won't trigger a reload.
  const inputs = useSharedSettingsStore((settings) =>
    JSON.stringify([
      settings.disabledAgents,
      settings.hiddenModels,
      settings.crossagentPausedProviders,
      settings.crossagentHiddenModels,
      settings.crossagentSelectionUsage,
      settings.crossagentRoutingOverrides,
      settings.agentSelectionUsage,
      settings.favoriteModels,
    ]),
  )
  // The order matters: if the host were asked before the flush had finished, it could rank agents
  // by the settings from before the user's latest change.
  const load = async () => {
    // The host uses its own copy of the settings, so send pending changes first.
    await flushSharedSettings()
    return callHost('getCrossagentRouting')
  }
  // The statuses are part of the version too, so a change in the agents leads to a new ranking
  // even if no setting changed.
  return useLoaded('routing', load, { version: [inputs, statuses] }).value
}
