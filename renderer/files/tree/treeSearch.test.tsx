/*
 * Tests in a real browser what happens after a search result is chosen. The first test follows a
 * file through the whole tree view, from the search field to the focus in an editor. The second
 * one fills the tree store step by step, as listings would arrive, and watches the scroll position
 * of the list.
 */
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { callHost } from '../../runtime/bridge.ts'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { projectTreeActions } from './projectTreeActions.ts'
import { ProjectTreeList } from './ProjectTreeList.tsx'
import { ProjectTreeView } from './ProjectTreeView.tsx'

// With `spy`, the module keeps its real functions, but a test can replace their results.
vi.mock('../../runtime/bridge.ts', { spy: true })

const root = {
  projectId: 'shop',
  projectName: 'shop',
  rootLabel: 'shop',
  projectLocation: { kind: 'posix' as const, path: '/shop' },
}
const file = { name: 'open.ts', path: 'open.ts', type: 'file' as const }

it('opens a found file with Enter without typing a line break into it', async () => {
  // Each host call gets this answer, whatever its method, so both a search and a folder listing
  // contain the file.
  vi.mocked(callHost).mockResolvedValue({ entries: [file] } as never)
  const focusEditor = () => (page.getByLabelText('Editor').element() as HTMLElement).focus()
  await render(
    <>
      <ProjectTreeView rootContext={root} onSelectFile={focusEditor} />
      <textarea aria-label="Editor" />
    </>,
  )
  await page.getByRole('searchbox').fill('open')
  await expect.element(page.getByRole('button', { name: 'open.ts' })).toBeInTheDocument()
  await userEvent.keyboard('{Enter}')
  const editor = page.getByLabelText('Editor')
  await expect.element(editor).toHaveFocus()
  // If the focus moved while Enter was still being handled, the browser would put a line break
  // before this letter, and the exact comparison below would fail.
  await userEvent.keyboard('x')
  await expect.element(editor).toHaveValue('x')
})

function Tree() {
  // State instead of a ref, so that the list renders again once the scrolling element exists.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const actions = projectTreeActions({
    root,
    isReadOnly: false,
    onSelectFile: () => undefined,
    onPinFile: undefined,
    setDraft: () => undefined,
  })
  return (
    <div ref={setScroller} data-testid="scroller" style={{ height: 240, overflowY: 'auto' }}>
      <ProjectTreeList
        scroller={scroller}
        rowHeight={24}
        draft={undefined}
        canReveal={false}
        actions={actions}
      />
    </div>
  )
}

it('scrolls only once to a folder that a search has opened', async () => {
  const tree = useProjectTreeStore.getState()
  tree.resetForRoot('shop:')
  tree.expandMany(['', 'shelves', 'shelves/57'])
  tree.setWantedPath('shelves/57')
  await render(<Tree />)
  const scroller = page.getByTestId('scroller').element()
  tree.setDirectoryEntries({ '': [{ name: 'shelves', path: 'shelves', type: 'directory' }] })
  await expect.element(page.getByText('shelves')).toBeInTheDocument()
  const names = Array.from({ length: 100 }, (_, index) => String(index))
  tree.setDirectoryEntries({
    shelves: names.map((name) => ({ name, path: `shelves/${name}`, type: 'directory' })),
  })
  // The wanted folder is row 58, after `shelves` and 57 siblings, so it ends at 59 * 24 = 1416
  // pixels. In a view of 240 pixels, it becomes fully visible at 1176, which is 49 * 24.
  await expect.poll(() => scroller.scrollTop).toBeGreaterThan(49 * 24)

  scroller.scrollTop = 0
  // The folder's own entries arrive after the user has scrolled away, which must not pull the list
  // back.
  tree.setDirectoryEntries({ 'shelves/57': [{ ...file, path: 'shelves/57/open.ts' }] })
  // Gives an unwanted second scroll time to happen.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(scroller.scrollTop).toBe(0)
})
