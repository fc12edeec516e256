/*
 * Runs one scenario in a real browser: a file opens and stays loading while the user types in
 * another text field. The test reads the store's pendingReveal to see whether the editor would
 * still take the focus.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { callHost } from '../../runtime/bridge.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { FileEditorBody } from './FileEditorBody.tsx'

vi.mock('../../runtime/bridge.ts', { spy: true })

const root = {
  projectId: 'shop',
  projectName: 'shop',
  rootLabel: 'shop',
  projectLocation: { kind: 'posix' as const, path: '/shop' },
}

it('keeps the focus in the message that the user is typing while a file opens', async () => {
  // This promise never settles, so the file is still loading when the keys are pressed.
  vi.mocked(callHost).mockReturnValue(new Promise(() => undefined))
  const editor = useFileEditorStore.getState
  editor().setRootContext(root)
  void editor().openFile('cart.ts', null, false, { lineNumber: 2 })
  await render(
    <>
      <textarea aria-label="Message" />
      <FileEditorBody root={root} />
    </>,
  )
  const message = page.getByRole('textbox', { name: 'Message' })
  message.element().focus()
  await userEvent.keyboard('Look')
  expect(editor().pendingReveal).toMatchObject({ lineNumber: 2, isAside: true })
  editor().focusFile('cart.ts')
  await userEvent.keyboard(' here')
  expect(editor().pendingReveal).toBeNull()
})
