/*
 * Types into an emptied file on a POSIX host while the browser claims to run on Windows.
 */
import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'

it("uses the host's line breaks in an empty file, not those of the user's device", async () => {
  // Must precede the dynamic imports, because Monaco detects the platform when it loads.
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/140',
  )
  const { editor } = await import('monaco-editor/editor')
  const { EDITOR_OPTIONS, setUpMonaco } = await import('./monaco.ts')
  const { EditorModels } = await import('./EditorModels.ts')
  setUpMonaco()
  const box = document.createElement('div')
  box.style.height = '300px'
  document.body.append(box)
  const codeEditor = editor.create(box, { ...EDITOR_OPTIONS, model: null })
  const onEdit = vi.fn()
  const models = new EditorModels(codeEditor, { kind: 'posix', path: '/bakery' }, onEdit)

  // With nothing to undo, the second call replaces the text through `setValue`, after which the
  // line ending must be chosen again.
  models.show('deploy.sh', 'old')
  models.show('deploy.sh', '')
  codeEditor.focus()
  await userEvent.keyboard('one{Enter}')
  expect(onEdit).toHaveBeenLastCalledWith('deploy.sh', 'one\n')
})
