/*
 * Applies the user's default automation level to a pull request: reads the host's settings,
 * chooses an agent there and saves the watch. The result is null when nothing was saved, and a
 * missing agent or an error also shows a warning.
 */
import type { PrWatch } from '../../../contracts/records/automation/prWatch.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { choosePrFixAgentOnHost, settingsOfProjectHost } from './choosePrFixAgent.ts'
import { savePrWatch, type WatchedPr } from './savePrWatch.ts'

/** Turns on automation for a new pull request, as set in the user's defaults. Never fails. */
export async function enablePrWatchFromDefault({
  project,
  ...pr
}: Omit<WatchedPr, 'projectId'> & { project: Project }): Promise<PrWatch | null> {
  const { autoFix, autoMerge } = pr.source?.capabilities ?? {}
  // Only an explicit false stops here. An unknown source leaves the capability undefined, and the
  // attempt goes on.
  if (autoFix === false) return null
  try {
    const settings = await settingsOfProjectHost(project)
    const { prAutomationDefault: level } = settings
    if (level === 'off') return null
    const agent = choosePrFixAgentOnHost(project, settings)
    // The await keeps a rejected save inside this try. Level 'merge' with an autoMerge capability
    // of false is saved as fixing only.
    if (agent)
      return await savePrWatch(
        { ...pr, projectId: project.id },
        agent,
        level === 'merge' && autoMerge !== false,
      )
    toast.warning(t('No agent is available to fix pull requests.'))
  } catch (error) {
    const reason = translateErrorMessage(error)
    toast.warning(t("The pull request couldn't be automated. {reason}", { reason }))
  }
  return null
}
