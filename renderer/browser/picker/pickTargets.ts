import { type ComposerUi, useComposerUiStore } from '../../composer/useComposerUiStore.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { AppState } from '../../state/app/types.ts'
import { getDraftPaneProjectId, isDraftPaneId } from '../../state/drafts/draftPaneId.ts'

/** Where to send an element that the user picked on a page. "ask" means that the user must choose. */
export type BrowserPickRoute = 'composer' | 'terminal' | 'ask'

/** A visible thread or draft to which an element of a page can be added. */
export type BrowserPickTarget = {
  threadId: string
  title: string
  canRouteToTerminal: boolean
  route: BrowserPickRoute
}

export function currentPickTargetIds({ view }: AppState): string[] {
  if (view.kind === 'draft') return [`draft:${view.projectId}`]
  return view.kind === 'thread' ? [...view.panes] : []
}

export const currentPickTargets = (): BrowserPickTarget[] =>
  currentPickTargetIds(useAppStore.getState()).map(describePickTarget)

export function describePickTarget(threadId: string): BrowserPickTarget {
  const { threads, projects } = useAppStore.getState()
  if (isDraftPaneId(threadId)) {
    const project = projects.find(({ id }) => id === getDraftPaneProjectId(threadId))
    const title = project ? t('New thread in {project}', { project: projectLabel(project) }) : t('New thread')
    return { threadId, title, canRouteToTerminal: false, route: 'composer' }
  }
  const thread = threads.find(({ id }) => id === threadId)
  const composer = useComposerUiStore.getState().byThread[threadId] ?? {
    presentation: thread?.presentationMode ?? 'terminal',
    collapsed: false,
  }
  return {
    threadId,
    title: thread?.title || t('Thread'),
    canRouteToTerminal: composer.presentation === 'terminal',
    route: resolvePickRoute(composer),
  }
}

function resolvePickRoute({ presentation, collapsed }: ComposerUi): BrowserPickRoute {
  if (presentation !== 'terminal') return 'composer'
  const { cliPickerTarget } = useSharedSettingsStore.getState()
  return cliPickerTarget === 'ask' && collapsed ? 'terminal' : cliPickerTarget
}
