/*
 * Lets the user pick the agents and models that may be given work, in a searchable list grouped by
 * agent. Two settings together decide what counts as selected: the paused agents and, for each
 * agent, its hidden models. The component merges them into one `visibility`, from which the list
 * and the count are drawn. Changes are split up again: toggling an agent only pauses or resumes
 * it, and toggling models only rewrites hidden lists.
 */
import { useDeferredValue, useState } from 'react'
import { removeHiddenModels } from '../../agents/modelOptions.ts'
import { resolvePresentationCapabilities } from '../../agents/presentationStatus.ts'
import { buildVisibleModelsGroups } from '../../agents/visibleModels/buildVisibleModelsGroups.ts'
import { matchingRows, modelVisibility } from '../../agents/visibleModels/modelVisibility.ts'
import type { VisibleModelsGroup } from '../../agents/visibleModels/visibleModelsGroup.ts'
import { VisibleModelsList } from '../../agents/visibleModels/VisibleModelsList.tsx'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { useTextMemo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { CountedPicker } from '../../settings/widgets/CountedPicker.tsx'

/**
 * Selects the agents and models to which other agents may delegate work. An agent that is turned off keeps
 * its selected models.
 */
export function CrossagentModelPicker({ agents }: { agents: readonly AgentStatus[] }) {
  const settings = useSharedSettingsStore()
  const {
    providerOrder,
    hiddenModels,
    crossagentHiddenModels: hidden,
    crossagentPausedProviders: paused,
  } = settings
  const [isOpen, setOpen] = useState(false)
  const [text, setText] = useState('')
  // Deferred so that typing stays responsive while the list is filtered. "  Fast " becomes "fast",
  // and text made only of spaces counts as no search.
  const query = useDeferredValue(text).trim().toLowerCase()
  const groups = useTextMemo(
    () =>
      buildVisibleModelsGroups({
        agents: agents.map((agent) => withOneSurface(agent, hiddenModels[agent.kind])),
        providerOrder,
      }).groups,
    [agents, hiddenModels, providerOrder],
  )
  // A paused agent is treated as if all its models were hidden, whatever its own hidden list says.
  // That list isn't touched, so the earlier selection returns when the agent is resumed.
  const visibility = modelVisibility(
    Object.fromEntries(
      groups.map((group) => [
        group.kind,
        paused.includes(group.kind) ? modelIdsOf(group) : (hidden[group.kind] ?? []),
      ]),
    ),
  )
  const rows = groups.flatMap(({ unifiedModels }) => unifiedModels)
  const label = t('Who can be given work')
  // Has to come after the hooks above, because React needs them to run in the same order on each
  // render.
  if (rows.length === 0) return null

  // Selects or deselects everything, including models that the current search filters out. Unlike
  // pausing an agent, this overwrites the individual selection of models.
  function setAll(isActive: boolean): void {
    for (const group of groups) {
      // Equal values mean that the agent is in the wrong state: paused although it should be
      // active, or active although it should be paused. In the other two cases the setting is
      // already right and isn't written.
      if (paused.includes(group.kind) === isActive)
        settings.setCrossagentProviderPaused(group.kind, !isActive)
      settings.setCrossagentHiddenModels(group.kind, isActive ? [] : modelIdsOf(group))
    }
  }

  return (
    <CountedPicker
      label={label}
      isOpen={isOpen}
      onOpenChange={(open) => {
        // The search text is cleared on opening and on closing, so each visit starts with the full
        // list.
        setOpen(open)
        setText('')
      }}
      visibleCount={visibility.countVisible(rows)}
      totalCount={rows.length}
      onShowAll={() => setAll(true)}
      onHideAll={() => setAll(false)}
      search={
        <SearchField
          className="m-2 mb-0 shrink-0"
          label={t('Search models')}
          value={text}
          onChange={setText}
          onKeyDown={(event) => event.key !== 'Tab' && event.key !== 'Escape' && event.stopPropagation()}
        />
      }
      note={t('Your crews keep the models you chose for their roles.')}
    >
      <VisibleModelsList
        label={label}
        isSearching={query !== ''}
        visibility={visibility}
        sections={groups
          .map((group) => ({
            provider: group,
            items: query ? matchingRows(group, group.unifiedModels, query) : group.unifiedItems,
            showsBadges: false,
          }))
          .filter(({ items }) => items.length > 0)}
        onToggle={(toggled) => {
          // Paused agents are skipped because `visibility` lists all their models as hidden.
          // Writing that back would replace the selection that pausing is meant to preserve.
          for (const [kind, ids] of Object.entries(visibility.toggled(toggled)))
            if (!paused.includes(kind)) settings.setCrossagentHiddenModels(kind, ids)
        }}
        onToggleProvider={({ kind }) => settings.setCrossagentProviderPaused(kind, !paused.includes(kind))}
        onLeaveTop={() => undefined}
      />
    </CountedPicker>
  )
}

/**
 * A row can stand for several targets, and a target for several model ids. All of them are needed,
 * since hiding only some would leave part of a row selected.
 */
const modelIdsOf = ({ unifiedModels }: VisibleModelsGroup) =>
  unifiedModels.flatMap(({ targets }) => targets.flatMap(({ modelIds }) => modelIds))

/**
 * Agents can work in a conversation or in a terminal, but receive delegated work only in a conversation. So
 * this keeps only that mode, and the menu shows each agent once.
 */
function withOneSurface(agent: AgentStatus, hiddenIds: readonly string[] | undefined): AgentStatus {
  // The names with an underscore are unused; destructuring them is how the fields are dropped from
  // the copies. The original `agent` isn't changed.
  const { runtimeVariants: _variants, ...status } = agent
  const {
    presentationModes: _modes,
    presentationCapabilities: _others,
    ...capabilities
  } = removeHiddenModels(resolvePresentationCapabilities(agent.capabilities, 'gui'), hiddenIds)
  return { ...status, capabilities }
}
