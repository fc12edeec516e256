import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { setDraftAside } from '../../threads/submissions/setDraftAside.ts'
import { t } from '../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectActiveProjectId } from '../../state/selectors/panes.ts'
import { rowsOfHost, type ScheduleHostKey } from './scheduleHost.ts'

/**
 * Opens the draft of a new thread, with a prompt that asks an agent to help set up a schedule. Returns false
 * if there is no project for it.
 */
export function startAgentScheduleDraft(hostKey: ScheduleHostKey): boolean {
  const app = useAppStore.getState()
  const projects = rowsOfHost(app.projects, hostKey)
  const others = projects.filter((project) => !isHomeProject(project))
  const project =
    hostKey || isRemoteHttpWebsocketTransport()
      ? (others.find(({ id }) => id === selectActiveProjectId(app)) ?? others[0])
      : resolveAgentDraftProject(projects)
  if (!project) return false
  const seed = t(
    'Help me set up a schedule. Ask me what should be done and how often. Then write a name, a prompt that works unattended, and a cron expression, for me to enter under Schedules.',
  )
  const isThere = app.draftContents[project.id]?.segments.some(
    (segment) => segment.kind === 'text' && segment.content.includes(seed),
  )
  // The project may already have an unsent draft. Store it first, so that its text isn't mixed with the new
  // one.
  const makingRoom = isThere ? Promise.resolve() : setDraftAside(project.id).catch(ignoreFailure)
  void makingRoom.then(() => {
    if (!isThere) app.setComposerSeed(project.id, seed)
    usePanelStore.getState().closeMobileUtilityPage()
    app.openDraft(project.id)
  })
  return true
}

const resolveAgentDraftProject = (projects: Project[]) => projects.find(isHomeProject) ?? projects.at(0)
