import { ArrowLeft } from 'lucide-react'
import { useCallback, useState } from 'react'
import { isHomeProjectId } from '../contracts/records/projects/project.ts'
import { Button } from '../frame/controls/Button.tsx'
import { t } from '../frame/text/t.ts'
import { showFailure } from '../frame/toast/showFailure.ts'
import { pathBasename } from '../frame/util/paths.ts'
import { RemoteServerChip } from '../projects/icons/ProjectIcon.tsx'
import { useProjectRemoteInfo } from '../projects/machines/useProjectMachines.ts'
import { useCompactLayout } from '../runtime/values/viewport.ts'
import { PageLayout } from '../shell/frame/PageLayout.tsx'
import { MobilePageBottomBar } from '../shell/phone/pageSlots.tsx'
import { useCloseOnEscape } from '../shell/overlays/useCloseOnEscape.ts'
import { useKeyboardAvoidance } from '../shell/phone/useKeyboardAvoidance.ts'
import { useFileEditorStore } from '../state/files/useFileEditorStore.ts'
import { useProject } from '../state/selectors/records.ts'
import { FileEditorPane } from './editor/FileEditorPane.tsx'
import { requestEditorClose } from './editor/unsavedChanges.ts'
import { ProjectTreeView } from './tree/ProjectTreeView.tsx'

/** The editor as a full page, with the file tree beside it. On a phone, these are two pages. */
export function FileEditorOverlay({ onClose }: { onClose: () => void }) {
  const root = useFileEditorStore((state) => state.rootContext)
  const remote = useProjectRemoteInfo(useProject(root?.projectId))
  const activePath = useFileEditorStore((state) => state.activePath)
  const pinTab = useFileEditorStore((state) => state.pinTab)
  const isCompact = useCompactLayout()
  const avoidance = useKeyboardAvoidance()
  const requestClose = () => void requestEditorClose(onClose)
  const escapeRef = useCloseOnEscape(requestClose)
  const [page, setPage] = useState(activePath ? 'editor' : 'tree')
  const openFile = useCallback((path: string) => {
    useFileEditorStore.getState().openFile(path, 'fullscreen', true).catch(showFailure)
    setPage('editor')
  }, [])
  if (!root) return null

  const tree = !isHomeProjectId(root.projectId) && (
    <ProjectTreeView
      rootContext={root}
      compact={isCompact}
      compactActionsVisible
      onSelectFile={openFile}
      onPinFile={pinTab}
    />
  )
  const layout = { title: t('Editor'), mobileNavigation: true, forceSidebarExpanded: true }

  if (isCompact) {
    const showsTree = tree && page === 'tree'
    const leadsToTree = tree && page === 'editor'
    return (
      <PageLayout
        {...layout}
        compactTitle={showsTree ? t('Files') : activePath ? pathBasename(activePath) : layout.title}
        compactBackLabel={t(leadsToTree ? 'Back to the files' : 'Close editor')}
        onCompactBack={leadsToTree ? () => setPage('tree') : requestClose}
        sidebar={null}
        content={
          <div className="flex size-full flex-col" {...avoidance}>
            <div className="min-h-0 flex-1">{showsTree ? tree : <FileEditorPane mobileControls />}</div>
            <MobilePageBottomBar>{null}</MobilePageBottomBar>
          </div>
        }
      />
    )
  }
  return (
    <PageLayout
      {...layout}
      contentHeaderChildren={
        <>
          <span className="max-w-[min(200px,30vw)] truncate font-mono text-xs text-muted">
            {root.rootLabel}
          </span>
          <RemoteServerChip info={remote} />
        </>
      }
      sidebar={
        <div ref={escapeRef} className="flex h-full min-h-0 flex-col">
          <div className="min-h-0 flex-1">{tree}</div>
          <div className="mx-2 flex border-t border-border py-1">
            <Button variant="ghost" className="text-muted" onPress={requestClose}>
              <ArrowLeft />
              {t('Close editor')}
            </Button>
          </div>
        </div>
      }
      content={<FileEditorPane />}
    />
  )
}
