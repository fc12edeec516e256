import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ReviewTarget } from '../reviewTarget.ts'
import { buildDiffFile } from './buildDiffFile.ts'
import { CommentableDiffView } from './CommentableDiffView.tsx'
import { createDiffFile } from './diffBuildClient.ts'

it('keeps a half-written comment when another is begun and when the layout changes', async () => {
  const names = { key: '', oldName: 'bread.ts', newName: 'bread.ts', fileLang: 'ts' }
  const diff = '--- bread.ts\n+++ bread.ts\n@@ -1,2 +1,3 @@\n rye\n spelt\n+oats\n'
  const { data, bundle } = buildDiffFile({ ...names, diff }, 'light')
  const diffFile = createDiffFile(data, bundle!)
  const target = { project: { id: 'p1' }, storeKey: 'p1' } as ReviewTarget
  const view = (layout: 'split' | 'unified') => (
    <CommentableDiffView
      target={target}
      file={{ path: 'bread.ts', staged: false }}
      diffFile={diffFile}
      layout={layout}
    />
  )
  const { container, rerender } = await render(view('unified'))
  const comment = (line: number) => page.getByRole('textbox', { name: `Comment on line ${line}` })
  const begin = async (line: number) => {
    container.querySelector<HTMLElement>('.diff-table-scroll-container')!.focus()
    await userEvent.keyboard(`${'{ArrowDown}'.repeat(line)}{Enter}`)
  }

  await begin(1)
  await comment(1).fill('Which rye?')
  await begin(3)
  await comment(3).fill('Why oats?')
  await expect.element(comment(1)).toHaveValue('Which rye?')

  await rerender(view('split'))
  await expect.element(comment(1)).toHaveValue('Which rye?')
  await expect.element(comment(3)).toHaveValue('Why oats?')

  await rerender(view('unified'))
  await begin(1)
  await expect.element(comment(1)).toHaveValue('Which rye?')
})
