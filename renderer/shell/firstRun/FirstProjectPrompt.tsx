import { FolderPlus } from 'lucide-react'
import { isHomeProject } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { canManageProjects } from '../../projects/machines/useManageableMachines.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'
import { FirstProjectActions } from './FirstProjectActions.tsx'
import { WelcomeHero } from './WelcomeHero.tsx'

/** Whether there is no project other than the home folder. */
export const useHasNoProjects = () => useAppStore(({ projects }) => projects.every(isHomeProject))

/** Whether this user may add projects on at least one host. Browsers with read-only access may not. */
export const useCanAddProjects = () =>
  useRemoteServersStore(({ servers }) => !isRemoteHttpWebsocketTransport() || servers.some(canManageProjects))

/**
 * Offers to add a first project. With `isGreeting`, it fills the main area and also welcomes the user,
 * because browsers have no welcome page.
 */
export function FirstProjectPrompt({ isGreeting = false }: { isGreeting?: boolean }) {
  const canAdd = useCanAddProjects()
  if (!canAdd) return <EmptyState title={t('No projects yet.')} />
  const add = (
    <FirstProjectActions
      trigger={
        <Button size={isGreeting ? 'lg' : undefined}>
          <FolderPlus />
          {t('Add a project')}
        </Button>
      }
    />
  )
  const explanation = t('Choose the folder of a project, and your agents can work in it.')
  if (!isGreeting)
    return (
      <EmptyState icon={FolderPlus} title={t('No projects yet')} description={explanation}>
        {add}
      </EmptyState>
    )
  return (
    <div className="appears-late flex min-h-full flex-col items-center justify-center-safe gap-6 p-6">
      <WelcomeHero>{t('Run coding agents on your projects, side by side.')}</WelcomeHero>
      {add}
      <p className="text-center text-muted">{explanation}</p>
    </div>
  )
}
