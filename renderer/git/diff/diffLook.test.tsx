import { afterEach, expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { createDiffFile } from './diffBuildClient.ts'
import { buildDiffFile } from './buildDiffFile.ts'
import { DiffLinesView } from './DiffLinesView.tsx'

afterEach(() => document.documentElement.removeAttribute('style'))

async function numberCells(oldName: string, hunk: string) {
  const item = { key: '', oldName, newName: 'bread.ts', fileLang: 'ts' }
  const diff = `--- ${oldName}\n+++ bread.ts\n${hunk}\n`
  const { data, bundle } = buildDiffFile({ ...item, diff }, 'light')
  const { container } = await render(
    <DiffLinesView diffFile={createDiffFile(data, bundle!)} layout="unified" />,
  )
  return [...container.querySelectorAll('.diff-line-num')]
}

it("stands on the background of the user's theme", async () => {
  document.documentElement.style.setProperty('--content-background', 'rgb(251, 241, 199)')
  const [unchanged] = await numberCells('bread.ts', '@@ -1,2 +1,3 @@\n rye\n spelt\n+oats')
  expect(getComputedStyle(unchanged!).backgroundColor).toBe('rgb(251, 241, 199)')
})

it('spends no room on the old lines of a new file', async () => {
  const [changed] = await numberCells('bread.ts', '@@ -1,2 +1,3 @@\n rye\n spelt\n+oats')
  const [added] = await numberCells('/dev/null', '@@ -0,0 +1,2 @@\n+rye\n+spelt')
  expect(added!.clientWidth).toBeLessThan(changed!.clientWidth * 0.7)
})
