/*
 * Renders the diff in a real browser and checks that text typed into a comment box outlives
 * whatever unmounts or moves the box: another comment, a new layout, a changed file or a second
 * view of the same diff. Typed text is held outside the components under the store key, path,
 * staged flag and line, so it carries over between renders and also between tests. Every test
 * therefore uses a file path of its own.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { buildDiffFile } from './buildDiffFile.ts'
import { CommentableDiffView } from './CommentableDiffView.tsx'
import { createDiffFile } from './diffBuildClient.ts'

const target = { project: { id: 'p1' }, storeKey: 'p1' } as ReviewTarget
const comment = (line: number) => page.getByRole('textbox', { name: `Comment on line ${line}` })

/**
 * Builds the diff from its hunks alone, without file contents. `bundle` is null for a blank diff
 * or one without lines, so pass at least one valid hunk.
 */
function fileOf(diff: string) {
  const names = { key: '', oldName: 'bread.ts', newName: 'bread.ts', fileLang: 'ts' }
  const { data, bundle } = buildDiffFile({ ...names, diff: `--- bread.ts\n+++ bread.ts\n${diff}` }, 'light')
  return createDiffFile(data, bundle!)
}

/**
 * Opens a new comment by keyboard, with one ArrowDown per row. The row count equals the line
 * number only because these diffs are unified and have no deleted lines; a deleted line would
 * shift every row after it.
 */
async function begin(container: HTMLElement, line: number) {
  container.querySelector<HTMLElement>('.diff-table-scroll-container')!.focus()
  await userEvent.keyboard(`${'{ArrowDown}'.repeat(line)}{Enter}`)
}

it('keeps a half-written comment when another one is started and when the layout changes', async () => {
  const diffFile = fileOf('@@ -1,2 +1,3 @@\n rye\n spelt\n+oats\n')
  const view = (layout: 'split' | 'unified') => (
    <CommentableDiffView
      target={target}
      file={{ path: 'bread.ts', staged: false }}
      diffFile={diffFile}
      layout={layout}
    />
  )
  const { container, rerender } = await render(view('unified'))

  await begin(container, 1)
  await comment(1).fill('Which rye?')
  await begin(container, 3)
  await comment(3).fill('Why oats?')
  await expect.element(comment(1)).toHaveValue('Which rye?')

  await rerender(view('split'))
  await expect.element(comment(1)).toHaveValue('Which rye?')
  await expect.element(comment(3)).toHaveValue('Why oats?')

  await rerender(view('unified'))
  await begin(container, 1)
  await expect.element(comment(1)).toHaveValue('Which rye?')
})

it('keeps a half-written comment with its line when the file has changed meanwhile', async () => {
  const show = (diff: string) =>
    render(
      <CommentableDiffView
        target={target}
        file={{ path: 'rolls.ts', staged: false }}
        diffFile={fileOf(diff)}
        layout="unified"
      />,
    )
  const first = await show('@@ -1,1 +1,2 @@\n rye\n+spelt\n')
  await begin(first.container, 2)
  await comment(2).fill('How much?')
  // Nothing is mounted now, so the next render can get the text only from the store.
  await first.unmount()

  const moved = await show('@@ -1,1 +1,4 @@\n+oats\n rye\n+emmer\n+spelt\n')
  await expect.element(comment(4)).toHaveValue('How much?')
  // The commented text has moved to line 4, so a new comment on line 2 starts empty.
  await begin(moved.container, 2)
  await expect.element(comment(2)).toHaveValue('')
  await moved.unmount()

  const edited = await show('@@ -1,1 +1,2 @@\n rye\n+spelt flour\n')
  // No line reads exactly "spelt" any more, so this match is the quote that the box shows when its
  // line is gone.
  await expect.element(page.getByText('spelt', { exact: true })).toBeVisible()
  await edited.unmount()

  await show('@@ -1,1 +1,4 @@\n+oats\n rye\n+emmer\n+spelt\n')
  await page.getByRole('button', { name: 'Add to prompt' }).click()
  const sent = Object.values(useComposerInputInboxStore.getState().itemsByComposer).flat(2)
  const expected = { lineNumber: 4, lineText: 'spelt', body: 'How much?' }
  expect(sent).toContainEqual(expect.objectContaining(expected))
})

it('keeps a half-written comment with its line when first the file and then the layout changes', async () => {
  const view = (diff: string, layout: 'split' | 'unified') => (
    <CommentableDiffView
      target={target}
      file={{ path: 'buns.ts', staged: false }}
      diffFile={fileOf(diff)}
      layout={layout}
    />
  )
  const { container, rerender } = await render(view('@@ -1,1 +1,2 @@\n rye\n+spelt\n', 'unified'))
  await begin(container, 2)
  await comment(2).fill('How much?')
  const changed = '@@ -1,1 +1,4 @@\n+oats\n rye\n+emmer\n+spelt\n'
  await rerender(view(changed, 'unified'))
  await expect.element(comment(2)).toHaveValue('How much?')
  await rerender(view(changed, 'split'))
  await expect.element(comment(4)).toHaveValue('How much?')
})

it('a comment started in the panel can be finished in the full review, which closes it in both', async () => {
  const view = (
    <CommentableDiffView
      target={target}
      file={{ path: 'flour.ts', staged: false }}
      diffFile={fileOf('@@ -1,1 +1,2 @@\n rye\n+spelt\n')}
      layout="unified"
    />
  )
  const panel = await render(view)
  await begin(panel.container, 2)
  // The keys go to whichever element has the focus, so wait for the box before typing.
  await expect.element(comment(2)).toHaveFocus()
  await userEvent.keyboard('How')
  // Mounted after the typing, so this view finds the comment in its initial listing. The next test
  // mounts both views first and depends on the change watcher instead.
  const review = await render(view)
  // Both views have a box with the same label, so each locator is limited to its own container.
  const [below, above] = [panel, review].map(({ container }) => page.elementLocator(container))
  await expect.element(above!.getByRole('textbox')).toHaveValue('How')
  await above!.getByRole('textbox').fill('How much?')
  await expect.element(below!.getByRole('textbox')).toHaveValue('How much?')
  await above!.getByRole('button', { name: 'Add to prompt' }).click()
  await expect.element(above!.getByRole('textbox')).not.toBeInTheDocument()
  // Sending clears the stored text. The panel's box had text and now sees none, which it takes as
  // the sign to close itself.
  await expect.element(below!.getByRole('textbox')).not.toBeInTheDocument()
})

it('a comment started in the full review also appears in the panel, but not among staged changes', async () => {
  const view = (staged: boolean) => (
    <CommentableDiffView
      target={target}
      file={{ path: 'dough.ts', staged }}
      diffFile={fileOf('@@ -1,1 +1,2 @@\n rye\n+spelt\n')}
      layout="unified"
    />
  )
  const panel = await render(view(false))
  // This list shows the staged changes of the same file. The form must not appear there a second time.
  const stagedPart = await render(view(true))
  const review = await render(view(false))
  const [below, beside, above] = [panel, stagedPart, review].map(({ container }) =>
    page.elementLocator(container).getByRole('textbox'),
  )
  await begin(review.container, 2)
  // The box that appears in the panel must not take the focus, or the rest of the typing would
  // land there.
  await expect.element(above!).toHaveFocus()
  await userEvent.keyboard('How')
  await expect.element(below!).toHaveValue('How')
  // Three Backspaces empty "How", which ends the comment in the panel but must leave the box in
  // the review open. The "W" then brings the panel's box back.
  await userEvent.keyboard('{Backspace}{Backspace}{Backspace}Why')
  await expect.element(below!).toHaveValue('Why')
  await expect.element(above!).toHaveValue('Why')
  await expect.element(above!).toHaveFocus()
  await expect.element(beside!).not.toBeInTheDocument()
  await review.unmount()
  await expect.element(below!).toHaveValue('Why')
})
