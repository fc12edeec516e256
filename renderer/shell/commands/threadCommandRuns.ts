/*
 * Runs the commands that switch between recent threads, close a pane, and toggle a star or
 * favorite. Switching keeps its anchor in a module variable between key presses, while the
 * stepping itself is a pure function. The star command falls through from the focused or open
 * thread to the draft's crew, and then to its model.
 */
import { machineKeyOf } from '../../contracts/helpers/machineKey.ts'
import { crewBindingFromConfig } from '../../contracts/records/agents/crewBinding.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getCrewLibrary, getCrewsForScope } from '../../thread-pane/crews/useCrewsForScope.ts'
import { toggleThreadStarCommand } from '../../threads/actions/catalog/threadCommands.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'
import { closePaneCommand } from '../panes/closePaneCommand.ts'
import { resolveCommandTarget, resolveThreadInFocus } from './resolveCommandTarget.ts'
import { type RecentThreadAnchor, stepRecentThreadCycle } from './stepRecentThreadCycle.ts'

/**
 * Nothing here clears this when the user opens a thread in another way. `stepRecentThreadCycle`
 * notices that the anchor no longer fits and starts again.
 */
let recentThreadAnchor: RecentThreadAnchor | null = null

export function cycleRecentThread(direction: 1 | -1): void {
  // Only threads that have been viewed and aren't archived take part, the last viewed first. The
  // filter is what makes the `!` in the sort valid.
  const { threads, lastViewedAtByThreadId: viewedAt } = useAppStore.getState()
  const candidateOrder = threads
    .filter(({ id, archived }) => !archived && viewedAt[id] !== undefined)
    .map(({ id }) => id)
    .sort((a, b) => viewedAt[b]! - viewedAt[a]!)
  const activeThreadId = resolveCommandTarget().thread?.id
  const step = stepRecentThreadCycle({
    candidateOrder,
    activeThreadId,
    anchor: recentThreadAnchor,
    direction,
  })
  recentThreadAnchor = step.anchor
  // With a single candidate that is already open, the step wraps around to that same thread, so
  // there is nothing to open.
  if (step.targetThreadId && step.targetThreadId !== activeThreadId) navigateToThread(step.targetThreadId)
}

export function closeFocusedPane(): void {
  const { view, focusedPaneId } = useAppStore.getState()
  if (view.kind !== 'thread') return
  // The focused ID may not be among the open panes. Then the last pane is closed.
  const paneId = view.panes.find((id) => id === focusedPaneId) ?? view.panes.at(-1)
  if (paneId) closePaneCommand(paneId)
}

/**
 * Adds or removes a thread's star. A draft can't have a star, so there the command toggles the favorite mark
 * of the chosen model or crew.
 */
export function toggleStarOrFavorite(target?: unknown): void {
  const { project } = resolveCommandTarget()
  const thread = resolveThreadInFocus(target)
  if (thread) {
    // The message below treats `thread.starred` as the state before the toggle: true means that
    // the star has just been removed.
    toggleThreadStarCommand(thread.id)
    toast.success(t(thread.starred ? 'Star removed' : 'Thread starred'))
  } else if (project) toggleDraftFavorite(project)
}

function toggleDraftFavorite({ lastDraftConfig: config, location }: Project): void {
  if (!config?.agentKind || !config.model) return
  const scope = machineKeyOf(location)
  // A config without a crew gives `undefined`, which matches no crew, so the model is toggled
  // instead.
  const crewId = crewBindingFromConfig(config)?.crewId
  const crew = getCrewsForScope(scope).find(({ id }) => id === crewId)
  if (crew) {
    getCrewLibrary(scope).setCrewFavorite(crew.id, !crew.favorite)
    toast.success(t(crew.favorite ? 'Crew removed from favourites' : 'Crew added to favourites'))
    return
  }
  const { toggleFavoriteModelAnyMode, lastPresentationModeByAgent } = useSharedSettingsStore.getState()
  const mode = lastPresentationModeByAgent[config.agentKind] ?? 'terminal'
  // This returns the new state, whereas `crew.favorite` above holds the old one. That is why the
  // two messages test opposite values.
  const isFavorite = toggleFavoriteModelAnyMode(config.agentKind, config.model, mode)
  toast.success(t(isFavorite ? 'Model added to favourites' : 'Model removed from favourites'))
}
