import { afterEach, expect, it, onTestFinished } from 'vitest'
import { render } from 'vitest-browser-react'
import { applyThemePreset } from '../../theme/applyAppTheme.ts'
import { contrastRatio, rgbToHex } from '../../theme/colors.ts'
import '../../theme/theme.css'
import { THEME_PRESETS } from '../../theme/themePresets.ts'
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

it("uses the background of the user's theme", async () => {
  document.documentElement.style.setProperty('--content-background', 'rgb(251, 241, 199)')
  const [unchanged] = await numberCells('bread.ts', '@@ -1,2 +1,3 @@\n rye\n spelt\n+oats')
  expect(getComputedStyle(unchanged!).backgroundColor).toBe('rgb(251, 241, 199)')
})

const canvas = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!

/** Returns a colour that CSS has computed, in whatever colour space, as hex digits. */
function toHex(color: string): string {
  canvas.fillStyle = color
  canvas.fillRect(0, 0, 1, 1)
  const [red, green, blue] = canvas.getImageData(0, 0, 1, 1).data
  return rgbToHex(red!, green!, blue!)
}

it.each(['light', 'dark'] as const)(
  'keeps code readable on changed lines in every %s theme',
  (appearance) => {
    const root = document.documentElement
    root.dataset.theme = appearance
    onTestFinished(() => root.removeAttribute('data-theme'))
    const styles = [...document.styleSheets].flatMap(({ cssRules }) =>
      [...cssRules].map((rule) => rule.cssText),
    )
    const tokens = new Set(styles.join('').match(/hljs-[a-z_-]+/g))
    expect(tokens.size).toBeGreaterThan(20)
    const wrapper = document.createElement('div')
    wrapper.className = 'diff-tailwindcss-wrapper'
    wrapper.dataset.theme = appearance
    wrapper.innerHTML = `<div class="diff-style-root"><p></p><div class="diff-line-syntax-raw">${[...tokens].map((token) => `<i class="${token}"></i>`).join('')}</div></div>`
    document.body.append(wrapper)
    onTestFinished(() => wrapper.remove())
    const [line] = wrapper.querySelectorAll('p')
    const unreadable = THEME_PRESETS.flatMap(({ id }) => {
      applyThemePreset(root, appearance, id)
      const grounds = ['add', 'del'].map((kind) => {
        line!.style.backgroundColor = `var(--diff-${kind}-content--)`
        return toHex(getComputedStyle(line!).backgroundColor)
      })
      return [...wrapper.querySelectorAll('i')].flatMap((token) => {
        const color = toHex(getComputedStyle(token).getPropertyValue('-webkit-text-fill-color'))
        const contrast = Math.min(...grounds.map((ground) => contrastRatio(color, ground)))
        return contrast < 4.5 ? `${id} ${token.className} ${contrast.toFixed(1)}` : []
      })
    })
    expect(unreadable).toEqual([])
  },
)

it('leaves no space for old line numbers in a new file', async () => {
  const [changed] = await numberCells('bread.ts', '@@ -1,2 +1,3 @@\n rye\n spelt\n+oats')
  const [added] = await numberCells('/dev/null', '@@ -0,0 +1,2 @@\n+rye\n+spelt')
  expect(added!.clientWidth).toBeLessThan(changed!.clientWidth * 0.7)
})

it('shows our own texts on the buttons for hidden lines, also after expanding some', async () => {
  const oldLines = Array.from({ length: 90 }, (_, line) => `line ${line + 1}`)
  const newLines = oldLines.map((text, line) => ([1, 79].includes(line) ? 'new' : text))
  const item = { key: '', oldName: 'bread.ts', newName: 'bread.ts', fileLang: 'ts' }
  const hunks = [2, 80].map(
    (line) => `@@ -${line - 1},2 +${line - 1},2 @@\n line ${line - 1}\n-line ${line}\n+new\n`,
  )
  const contents = { oldContent: oldLines.join('\n'), newContent: newLines.join('\n') }
  const diff = `--- bread.ts\n+++ bread.ts\n${hunks.join('')}`
  const { data, bundle } = buildDiffFile({ ...item, ...contents, diff }, 'light')
  const { container } = await render(
    <DiffLinesView diffFile={createDiffFile(data, bundle!)} layout="unified" />,
  )
  const buttons = () => [...container.querySelectorAll<HTMLElement>('[data-title]')]
  const names = () => buttons().flatMap(({ title, dataset }) => [title, dataset.title])
  await expect.poll(names).toContain('Expand up')
  buttons()[0]!.click()
  await expect.poll(names).toContain('Expand all')
  expect(names().join()).not.toMatch(/Up|Down|All/)
})
