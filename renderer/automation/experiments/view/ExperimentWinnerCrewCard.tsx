/*
 * Offers the winner's crew as the default for new threads of the project and, if it is not among
 * the saved crews, lets the user save it under a name. Both ways end in chooseForNewThreads, which
 * writes the crew to the app store, the host and the project's unsent draft. Saving first stores
 * the crew and then selects it, after which the card treats it as the saved one.
 */
import { Input } from '@heroui/react/input'
import { Users } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { makeCrew, toAgentSelection } from '../../../composer/controls/crew/crewEdits.ts'
import {
  crewBindingFromConfig,
  crewBindingFromSavedCrew,
} from '../../../contracts/records/agents/crewBinding.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { CrewBinding } from '../../../contracts/records/threads/threadConfig.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { setProjectDraftConfigOnHost } from '../../../remote/catalog/intents.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { useAppStore } from '../../../state/app/store.ts'
import { getComposerDraftStore } from '../../../state/drafts/getComposerDraftStore.ts'
import { crewScopeFor, useCrewsForScope } from '../../../thread-pane/crews/useCrewsForScope.ts'

/**
 * Limits what can be typed into the field. The save function itself checks only that the name
 * isn't blank.
 */
const MAX_NAME_LENGTH = 40

/** Offers to use the winner's crew for new threads in the project. */
export function ExperimentWinnerCrewCard({ project, winner }: { project: Project; winner: Thread }) {
  const { crews, upsertCrew } = useCrewsForScope(crewScopeFor(project.location, undefined))
  /**
   * The name under which to save the winner's team of sub-agents. Set while the text field for it is shown.
   */
  const [name, setName] = useState<string>()
  // Takes precedence over the crew id in the winner's config, which saving does not change.
  // Without it, the card would go on offering to save the crew.
  const [savedId, setSavedId] = useState<string>()
  const own = crewBindingFromConfig(winner.config)
  // Has to come after the hooks above, which React needs to run in the same order on each render.
  if (!own) return null
  // If the id matches no crew in this scope, the card falls back to the binding from the winner's
  // config and offers to save it.
  const saved = crews.find(({ id }) => id === (savedId ?? own.crewId))
  const crewName = saved?.name ?? (own.name?.trim() || t('Crew'))

  function chooseForNewThreads(crew: CrewBinding): void {
    const last = project.lastDraftConfig
    // Later spreads win: the project's last settings override the winner's, and the crew overrides
    // both. The agent and model use || so that a blank value in the last settings falls back to
    // the winner's, too.
    const chosen = {
      ...winner.config,
      ...last,
      agentKind: last?.agentKind || winner.agentKind,
      model: last?.model || winner.config.model,
      crew,
    }
    useAppStore.getState().updateProjectDraftConfig(project.id, chosen)
    // New threads prefer the settings on the host and in the project's unsent draft to those of this window,
    // so store the chosen team of sub-agents there, too.
    setProjectDraftConfigOnHost(project.id, chosen)
    const drafts = getComposerDraftStore()
    const picked = drafts?.selection('project', project.id)
    // Only an existing selection is updated, and only its crew, so the rest of the draft's choices
    // stay as they are.
    if (picked) drafts?.saveSelection('project', project.id, { ...picked, crew })
    toast.success(t('New threads in {project} start with this crew.', { project: project.name }))
  }
  const save = () => {
    // The disabled button is not enough of a guard, because the Enter key calls this function
    // directly.
    if (!name?.trim()) return
    const crew = makeCrew(name.trim(), own, toAgentSelection(winner.agentKind, winner.config))
    upsertCrew(crew)
    setSavedId(crew.id)
    chooseForNewThreads(crewBindingFromSavedCrew(crew))
    setName(undefined)
  }
  function handleKeyDown(event: KeyboardEvent): void {
    // Enter and Escape also confirm or cancel text in an input method, and must not save or close
    // the field then.
    if (isComposing(event)) return
    if (event.key === 'Enter') save()
    if (event.key !== 'Escape') return
    // Keeps the key from reaching handlers further up, so that Escape closes just this field.
    event.stopPropagation()
    setName(undefined)
  }

  // An undefined name hides the field, while an empty one shows it with Save disabled. The
  // conditions therefore compare with undefined instead of testing for a truthy name.
  return (
    <ContentSurface className="flex flex-wrap items-center gap-2 p-3">
      <Button
        variant="secondary"
        onPress={() => chooseForNewThreads(saved ? crewBindingFromSavedCrew(saved) : own)}
      >
        <Users />
        {t('Use {crewName} for new threads', { crewName })}
      </Button>
      {!saved && name === undefined && (
        <Button variant="ghost" onPress={() => setName('')}>
          {t('Save as a crew')}
        </Button>
      )}
      {!saved && name !== undefined && (
        <div className="flex min-w-0 grow basis-72 items-center gap-2">
          <Input
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of the button that was pressed
            autoFocus
            aria-label={t('Crew name')}
            placeholder={t('Crew name')}
            maxLength={MAX_NAME_LENGTH}
            value={name}
            onChange={({ target }) => setName(target.value)}
            onKeyDown={handleKeyDown}
            className="min-w-0 flex-1"
          />
          <Button isDisabled={!name.trim()} onPress={save}>
            {t('Save')}
          </Button>
          <Button variant="ghost" onPress={() => setName(undefined)}>
            {t('Cancel')}
          </Button>
        </div>
      )}
    </ContentSurface>
  )
}
