import { editor, type IDisposable, KeyCode, KeyMod, Uri } from 'monaco-editor/editor'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useResolvedTheme } from '../../frame/provider/resolvedTheme.ts'
import { t } from '../../frame/text/t.ts'
import { isNavigatingByKeyboard } from '../../frame/util/keyboardUse.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { useCoarseInput } from '../../runtime/values/viewport.ts'
import type { FileEditorBuffer } from '../../state/files/fileEditorBuffer.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { useLanguageServer } from '../lsp/useLanguageServer.ts'
import { registerEditorFind, unregisterEditorFind } from './editorFindBridge.ts'
import { EditorModels } from './EditorModels.ts'
import { editorPathOfUriPath, fileUriForLocationPath } from './fileUris.ts'
import { EDITOR_OPTIONS, setUpMonaco } from './monaco.ts'
import { pressLensesByFinger } from './pressLensesByFinger.ts'
import { saveOpenFile } from './saveOpenFile.ts'
import { showGitChanges } from './showGitChanges.ts'
import { showMergeConflicts } from './showMergeConflicts.ts'
import { useFreshGitDiff } from './useFreshGitDiff.ts'

type Mounted = { codeEditor: editor.ICodeEditor; models: EditorModels; dispose: () => void }
type Shown = { codeEditor: editor.ICodeEditor; model: editor.ITextModel; path: string }

/**
 * The text editor. It stays mounted while the pane shows another kind of file, such as an image. `buffer` is
 * undefined then.
 */
export function CodeEditor({
  root,
  buffer,
}: {
  root: FilesRootContext
  buffer: FileEditorBuffer | undefined
}) {
  const box = useRef<HTMLDivElement>(null)
  const mounted = useRef<Mounted>(undefined)
  const [shown, setShown] = useState<Shown>()
  const tabs = useFileEditorStore((state) => state.tabs)
  const theme = useResolvedTheme()
  const { path, content = '', gitDiff } = buffer ?? {}

  useLayoutEffect(() => {
    mounted.current = mountEditor(box.current!, root)
    return mounted.current.dispose
  }, [root])
  const readOnlyReason = useReadOnlyReason(root.remoteServerId)
  useLayoutEffect(() => {
    const readOnlyMessage = readOnlyReason === undefined ? undefined : { value: readOnlyReason }
    mounted.current!.codeEditor.updateOptions({ readOnly: readOnlyReason !== undefined, readOnlyMessage })
  }, [root, readOnlyReason])
  useLayoutEffect(() => editor.setTheme(`quorvane-${theme}`), [theme])
  useLayoutEffect(() => {
    const { codeEditor, models } = mounted.current!
    models.keepOnly(tabs)
    if (path === undefined) return
    const model = models.show(path, content)
    setShown((before) => (before?.model === model ? before : { codeEditor, model, path }))
  }, [root, tabs, path, content])

  // After a tab change, the state still contains the previous file for one render. Ignore it then.
  const bound = shown && shown.path === path && !shown.model.isDisposed() ? shown : undefined
  const diff = gitDiff?.diff
  useEffect(() => bound && showMergeConflicts(bound.codeEditor, bound.model), [bound])
  useEffect(
    () => (bound && diff ? showGitChanges(bound.codeEditor, bound.model, diff) : undefined),
    [bound, diff],
  )
  useFreshGitDiff(root, buffer)
  useLanguageServer(root, bound)
  const isTouch = useCoarseInput()
  useReveal(bound, isTouch)
  useEffect(() => {
    // If the editor has just opened, an element around it has the focus. Move the focus to the text.
    if (bound && !isTouch && document.activeElement?.contains(box.current)) bound.codeEditor.focus()
  }, [bound, isTouch])

  return (
    <div
      ref={box}
      data-quorvane-find-scope="editor"
      className={`absolute inset-0 ${buffer ? '' : 'invisible'}`}
    />
  )
}

function mountEditor(box: HTMLElement, { projectLocation }: FilesRootContext): Mounted {
  setUpMonaco()
  const codeEditor = editor.create(box, { ...EDITOR_OPTIONS, model: null, ariaLabel: t('Code editor') })
  pressLensesByFinger(codeEditor.getContainerDomNode())
  const models = new EditorModels(codeEditor, projectLocation, useFileEditorStore.getState().updateBuffer)
  const rootPath = Uri.parse(fileUriForLocationPath(projectLocation, '')).path
  registerEditorFind(codeEditor)
  const attachments = [
    codeEditor.onDidFocusEditorText(() => {
      registerEditorFind(codeEditor)
      // Screen readers can read more than the current line if this is "on". That is slow in long files, so
      // only turn it on for users who navigate by keyboard.
      codeEditor.updateOptions({ accessibilitySupport: isNavigatingByKeyboard() ? 'on' : 'auto' })
    }),
    keepCursorInSight(codeEditor),
    codeEditor.addAction({
      id: 'quorvane.save',
      label: t('Save'),
      keybindings: [KeyMod.CtrlCmd | KeyCode.KeyS],
      run: saveOpenFile,
    }),
    // Opens a definition that is in another file.
    editor.registerEditorOpener({
      openCodeEditor(source, uri, place) {
        if (source !== codeEditor || uri.scheme !== 'file' || uri.path === source.getModel()?.uri.path)
          return false
        const lineNumber = place && ('lineNumber' in place ? place.lineNumber : place.startLineNumber)
        const { openFile, overlayMode } = useFileEditorStore.getState()
        openFile(editorPathOfUriPath(rootPath, uri.path), overlayMode, false, {
          lineNumber: lineNumber ?? 1,
        }).catch(showFailure)
        return true
      },
    }),
    codeEditor,
  ]
  function dispose() {
    unregisterEditorFind(codeEditor)
    for (const attachment of attachments) attachment.dispose()
    models.keepOnly([])
  }
  return { codeEditor, models, dispose }
}

/** Scrolls to the cursor when an on-screen keyboard covers the line that the user has tapped. */
function keepCursorInSight(codeEditor: editor.ICodeEditor): IDisposable {
  let { height } = codeEditor.getLayoutInfo()
  return codeEditor.onDidLayoutChange((layout) => {
    const heightBefore = height
    height = layout.height
    const position = codeEditor.hasTextFocus() ? codeEditor.getPosition() : null
    const top = position && codeEditor.getScrolledVisiblePosition(position)?.top
    // Don't scroll if the cursor was already out of sight before the editor's height changed.
    if (position && typeof top === 'number' && top >= 0 && top < heightBefore)
      codeEditor.revealPosition(position, editor.ScrollType.Immediate)
  })
}

function useReveal(shown: Shown | undefined, isTouch: boolean): void {
  const reveal = useFileEditorStore((state) => state.pendingReveal)
  useEffect(() => {
    if (!reveal || reveal.path !== shown?.path) return
    const { codeEditor } = shown
    const { lineNumber, token, isAside } = reveal
    if (lineNumber !== undefined) {
      codeEditor.layout()
      codeEditor.revealLineInCenter(lineNumber, editor.ScrollType.Immediate)
      codeEditor.setPosition({ lineNumber, column: 1 })
    }
    // Don't focus on a touch screen, because the keyboard would cover the text.
    if (!isTouch && !isAside) codeEditor.focus()
    useFileEditorStore.getState().consumeReveal(token)
  }, [reveal, shown, isTouch])
}
