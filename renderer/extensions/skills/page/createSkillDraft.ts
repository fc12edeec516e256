import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { seedComposerFromNote } from '../../../files/notes/seedComposerFromNote.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import type { SkillTarget } from './skillTarget.ts'

/**
 * Opens a new thread in which an agent writes the skill. The thread is in the project that will get the
 * skill, or in Home (the user's home folder).
 */
export async function createSkillDraft(
  target: SkillTarget,
  projects: readonly Project[],
  connectionKey: string | undefined,
): Promise<void> {
  const project = target.project ?? (await findHomeProject(projects, connectionKey))
  if (!project) {
    toast.warning(t('You need a project to write a skill in. Add one first.'))
    return
  }
  const folder = target.project ? '.agents/skills' : '~/.agents/skills'
  const place = target.wslDistro
    ? t('{folder} inside {distro}', { folder, distro: target.wslDistro })
    : target.project
      ? t('{folder} of this project', { folder })
      : folder
  const prompt = t(
    'Write a new agent skill as a folder in {place}, with a SKILL.md that begins with its name and description. Ask me first what the skill should do.',
    { place },
  )
  seedComposerFromNote(project.id, prompt)
  const { closeSettings, closeProjectSettings } = usePanelStore.getState()
  closeSettings()
  closeProjectSettings()
}

async function findHomeProject(
  projects: readonly Project[],
  connectionKey: string | undefined,
): Promise<Project | undefined> {
  const app = useAppStore.getState()
  const home = app.projects.find(
    (project) => isHomeProject(project) && project.remoteServerId === connectionKey,
  )
  if (home || connectionKey) return home ?? projects[0]
  try {
    return app.ensureHomeProject(await callHost('getHomeScopeLocation'))
  } catch {
    // The caller shows an error if there is no project.
    return undefined
  }
}
