/*
 * Shows the notes of one project above a menu for changing to another. The list comes from the app
 * store, without disabled projects and home projects. Which project is shown isn't stored but
 * worked out on each render, from the user's choice, the active project, the current machine and
 * the order of the list. The picker only reports an id, which the page keeps in its own state, so
 * the choice is lost when the page unmounts.
 */
import { Check, ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { ProjectNotesPanel } from '../../files/notes/ProjectNotesPanel.tsx'
import { Button } from '../../frame/controls/Button.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { t } from '../../frame/text/t.ts'
import { ProjectIcon } from '../../projects/icons/ProjectIcon.tsx'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { BrowserRemoteConnectionGate } from '../../remote/browserClient/BrowserRemoteConnectionGate.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { useActiveProjectId } from '../../state/selectors/panes.ts'
import { useCurrentMachine } from './useCurrentMachine.ts'
import { useKeyboardAvoidance } from './useKeyboardAvoidance.ts'

/** The notes of a project. The user chooses the project at the bottom of the page. */
export function NotesPage() {
  // The filter creates a new array on each call. useShallow compares the items and returns the
  // earlier array while they are the same. Without it, each update of the store would look like a
  // changed list.
  const projects = useAppStore(
    useShallow((state) => state.projects.filter((project) => !project.disabled && !isHomeProject(project))),
  )
  const [chosenId, setChosenId] = useState<string>()
  const activeId = useActiveProjectId()
  const machineKey = useCurrentMachine()?.key
  const avoidance = useKeyboardAvoidance()
  // The first match wins. If the chosen project leaves the list, for example because it was
  // disabled, the next rule takes over without any reset of the state. Without a current machine
  // the key is undefined, so the third rule finds the first project that has no `remoteServerId`.
  const selected =
    projects.find(({ id }) => id === chosenId) ??
    projects.find(({ id }) => id === activeId) ??
    projects.find(({ remoteServerId }) => remoteServerId === machineKey) ??
    projects[0]
  if (!selected) return null
  // The notes panel has the project's id as its key, so another project gets a fresh panel and no
  // state of the previous one.
  return (
    <BrowserRemoteConnectionGate allowOffline>
      <div className="flex h-full flex-col" {...avoidance}>
        <div className="min-h-0 flex-1">
          <ProjectNotesPanel key={selected.id} projectId={selected.id} />
        </div>
        <div
          data-keep-clear-of-toasts
          className="flex justify-center px-3 pt-2 pb-[max(0.75rem,env(safe-area-inset-bottom))]"
        >
          <NotesProjectPicker projects={projects} selected={selected} onChange={setChosenId} />
        </div>
      </div>
    </BrowserRemoteConnectionGate>
  )
}

/**
 * `selected` must be an item of `projects` itself, as the menu finds the entry to mark by
 * comparing references.
 */
type PickerProps = { projects: readonly Project[]; selected: Project; onChange: (projectId: string) => void }

function NotesProjectPicker({ projects, selected, onChange }: PickerProps) {
  const [isOpen, setIsOpen] = useState(false)
  // Choosing the project that is already shown has an effect too: its id becomes the user's
  // choice, and the page no longer follows the active project.
  function choose(projectId: string) {
    setIsOpen(false)
    onChange(projectId)
  }
  return (
    <ResponsiveMenuSurface
      isPicker
      label={t('Project')}
      isOpen={isOpen}
      onOpenChange={setIsOpen}
      trigger={
        <Button
          size="lg"
          variant="ghost"
          aria-expanded={isOpen}
          className="quorvane-floating-chrome max-w-full rounded-full"
          onPress={() => setIsOpen(true)}
        >
          <span className="sr-only">{t('Project')}</span>
          <ProjectLabel project={selected} />
          <ChevronDown className="text-muted" />
        </Button>
      }
    >
      <div className="m-sheet-list">
        {projects.map((project) => (
          <button
            key={project.id}
            type="button"
            className="m-sheet-action"
            aria-pressed={project === selected}
            onClick={() => choose(project.id)}
          >
            <ProjectLabel project={project} />
            {project === selected && <Check aria-hidden className="ml-auto size-4 shrink-0" />}
          </button>
        ))}
      </div>
    </ResponsiveMenuSurface>
  )
}

function ProjectLabel({ project }: { project: Project }) {
  const remote = useProjectRemoteInfo(project)
  return (
    <>
      <ProjectIcon project={project} remote={remote} />
      <span className="truncate">{projectLabel(project)}</span>
      {remote.serverName && <span className="truncate text-xs text-muted">{remote.serverName}</span>}
    </>
  )
}
