/*
 * Chooses what to show for the active file: a message, a loader, a media, PDF or rendered view, or
 * the code editor. The store supplies the active buffer and the preview state, and otherView turns
 * them into an element, or into undefined if the text is to be edited. The code editor is loaded
 * when it is first needed and is then kept beside the other views. Meanwhile, a hook watches for
 * input that should stop a pending reveal from taking the focus.
 */
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { FileQuestion } from 'lucide-react'
import { Suspense, useEffect } from 'react'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { isSvgPath, mediaKindForPath } from '../../frame/util/paths.ts'
import { useHasBeenTrue } from '../../frame/util/useHasBeenTrue.ts'
import { isPdfFile } from '../../runtime/values/fileTypes.ts'
import type { FileEditorBuffer } from '../../state/files/fileEditorBuffer.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { typesText } from '../../shell/keys/keyChords.ts'
import { isTextField } from '../../shell/phone/useKeyboardOffset.ts'
import { MarkdownFilePreview, PdfFileView } from '../media/documentViews.tsx'
import { SvgPreview } from '../media/ImageFileView.tsx'
import { MediaFileView } from '../media/MediaFileView.tsx'
import { selectActiveBuffer, selectShowsPreview } from './editorSelectors.ts'
import { loadEditorTexts } from './loadEditorTexts.ts'

/**
 * These two steps must run one after the other. In parallel, the editor's code could be evaluated
 * before its texts have arrived.
 */
const CodeEditor = createDeferredComponent(async () => {
  await loadEditorTexts()
  return (await import('./CodeEditor.tsx')).CodeEditor
})

export function FileEditorBody({ root }: { root: FilesRootContext }) {
  const buffer = useFileEditorStore(selectActiveBuffer)
  const showsPreview = useFileEditorStore(selectShowsPreview)
  const view = otherView(root, buffer, showsPreview)
  // Once a text has been shown, the editor stays mounted behind later views and gets no buffer
  // while one of them is visible. This way, switching between a PDF and a text doesn't create it
  // again. The fallback is off while there is a view, so two loaders never appear together.
  const needsEditor = useHasBeenTrue(!view)
  useFocusUnlessBusy()
  return (
    <div className="relative min-h-0 flex-1">
      {view}
      <Suspense fallback={!view && <CenteredLoader />}>
        {needsEditor && <CodeEditor root={root} buffer={view ? undefined : buffer} />}
      </Suspense>
    </div>
  )
}

/**
 * Doesn't focus a newly opened file if the user has pressed something or typed meanwhile. Loading can take
 * long, and the rest of their input would go into the file.
 */
function useFocusUnlessBusy(): void {
  // A reveal that is already aside gives undefined, which makes the effect below remove its
  // listeners. A new token adds them again.
  const token = useFileEditorStore(({ pendingReveal: reveal }) =>
    reveal?.isAside ? undefined : reveal?.token,
  )
  useEffect(() => {
    if (token === undefined) return
    const stay = () => useFileEditorStore.getState().revealAside(token)
    // A pointer press anywhere counts, but a key counts only if it types text into a text field,
    // so shortcuts don't cancel the focus. Both listeners use the capture phase, so they run even
    // if a component stops the event.
    const handleKey = (event: KeyboardEvent) =>
      typesText(event) && event.target instanceof Element && isTextField(event.target) && stay()
    window.addEventListener('pointerdown', stay, true)
    window.addEventListener('keydown', handleKey, true)
    return () => {
      window.removeEventListener('pointerdown', stay, true)
      window.removeEventListener('keydown', handleKey, true)
    }
  }, [token])
}

/** Returns the view for a file that isn't edited as text, or undefined. */
function otherView(
  { projectLocation: location }: FilesRootContext,
  buffer: FileEditorBuffer | undefined,
  showsPreview: boolean,
) {
  if (!buffer) return <EmptyState title={t('No file is open.')} />
  const { path, status, content } = buffer
  // This comes before the checks of the path, so the PDF and media views aren't mounted until
  // loading has ended.
  if (buffer.isLoading) return <CenteredLoader />
  if (isPdfFile(path)) return <PdfFileView path={path} location={location} />
  // PDF and media files are picked by path before the status is looked at. Otherwise one with the
  // status 'binary' would get the message below instead of its view. The key mounts a new view for
  // each path, so no state carries over from the former file.
  if (mediaKindForPath(path))
    return <MediaFileView key={path} path={path} location={location} modifiedAtMs={buffer.modifiedAtMs} />
  if (status !== 'ready') return <EmptyState icon={FileQuestion} title={whyNotShown(status)} />
  if (!showsPreview) return undefined
  return isSvgPath(path) ? (
    <SvgPreview path={path} text={content} />
  ) : (
    <MarkdownFilePreview key={path} text={content} path={path} location={location} />
  )
}

/**
 * A status other than 'binary' and 'too_large' gets the general message that loading failed.
 */
function whyNotShown(status: string): string {
  if (status === 'binary') return t("This file isn't text, so it isn't shown.")
  return t(status === 'too_large' ? 'This file is too large to open.' : "This file couldn't be loaded.")
}
