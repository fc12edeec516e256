import { announce } from '../../frame/util/announce.ts'
import { t } from '../../frame/text/t.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import type { AppState } from '../../state/app/types.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getDraftPaneProjectId } from '../../state/drafts/draftPaneId.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { projectsById, threadsById } from '../../state/selectors/records.ts'

/**
 * Shows the name of the open view in the page's title, and announces it to screen readers when it changes.
 * The focus stays in the message field, which has the same name in every thread. Returns a function that
 * stops this.
 */
export function nameOpenView(): () => void {
  const product = document.title
  let shown = openView(useAppStore.getState())
  function show(): void {
    document.title = shown.name ? `${shown.name} · ${product}` : product
  }
  show()
  const stop = useAppStore.subscribe((state) => {
    const next = openView(state)
    if (next.key === shown.key && next.name === shown.name) return
    if (next.key !== shown.key && next.name) announce(next.name)
    shown = next
    show()
  })
  return () => {
    stop()
    document.title = product
  }
}

/** `name` is undefined for the home view, and while it isn't known yet. */
function openView(state: AppState): { key: string; name?: string | undefined } {
  const { view, threads, projects } = state
  const paneId = selectFocusedPaneId(state)
  const draftId = view.kind === 'draft' ? view.projectId : paneId && getDraftPaneProjectId(paneId)
  if (draftId) {
    const project = projectsById(projects).get(draftId)
    const name = project && t('New thread in {project}', { project: projectLabel(project) })
    return { key: `draft ${draftId}`, name }
  }
  if (paneId) return { key: paneId, name: threadsById(threads).get(paneId)?.title }
  if (view.kind === 'schedules') return { key: view.kind, name: t('Schedules') }
  if (view.kind === 'pullRequests') return { key: view.kind, name: t('Pull requests') }
  if (view.kind === 'experiment') return { key: view.experimentId, name: t('Experiment') }
  return { key: view.kind }
}
