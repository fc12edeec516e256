import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { ItemMarkdownContext } from '../timeline/ItemMarkdownContext.ts'
import { fileTextDiff } from '../contracts/helpers/unifiedDiff.ts'
import { InlineDiffView } from './InlineDiffView.tsx'

it('shows the files of a patch with paths relative to the project', async () => {
  const paths = ['/home/ada/shop/src/a.ts', '/tmp/b.ts', 'docs/c.md']
  const diffText = paths.map((path) => fileTextDiff(path, 'old', 'new')).join('\n')
  const projectLocation = { kind: 'posix', path: '/home/ada/shop' } as const
  const screen = await render(
    <ItemMarkdownContext value={{ projectLocation }}>
      <InlineDiffView diffText={diffText} filePath="" />
    </ItemMarkdownContext>,
  )
  for (const title of ['src/a.ts', 'tmp/b.ts', 'docs/c.md'])
    await expect.element(screen.getByTitle(title, { exact: true })).toBeVisible()
})
