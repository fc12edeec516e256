/*
 * Renders real diffs and code blocks in a browser and checks what can only be seen there: computed
 * colours, widths and button titles. The readability tests share one path: a theme is applied to
 * the root element, the computed colours of text and background are turned into hex digits by
 * painting them on a canvas, and each pair below a minimum contrast is returned as a line of text.
 * An empty list therefore means that everything is readable. Themes are set on the document
 * itself, so each test has to leave it as it was.
 */
import { afterEach, expect, it, onTestFinished } from 'vitest'
import { render } from 'vitest-browser-react'
import { applyThemePreset } from '../../theme/applyAppTheme.ts'
import { contrastRatio, rgbToHex } from '../../theme/colors.ts'
import '../../theme/theme.css'
import { THEME_PRESETS } from '../../theme/themePresets.ts'
import { CodeFrame } from '../../timeline/markdown/CodeFrame.tsx'
import { createDiffFile } from './diffBuildClient.ts'
import { buildDiffFile } from './buildDiffFile.ts'
import { DiffLinesView } from './DiffLinesView.tsx'

// Removes the custom properties that a test has set on the root element, which would otherwise
// colour the next test.
afterEach(() => document.documentElement.removeAttribute('style'))

/**
 * Renders a diff of one hunk without file contents, and returns its line number cells from top to
 * bottom. With "/dev/null" as the old name, it is the diff of a new file.
 */
async function numberCells(oldName: string, hunk: string) {
  const item = { key: '', oldName, newName: 'bread.ts', fileLang: 'ts' }
  const diff = `--- ${oldName}\n+++ bread.ts\n${hunk}\n`
  const { data, bundle } = buildDiffFile({ ...item, diff }, 'light')
  const { container } = await render(
    <DiffLinesView diffFile={createDiffFile(data, bundle!)} layout="unified" />,
  )
  return [...container.querySelectorAll('.diff-line-num')]
}

it("a diff uses the background of the user's theme", async () => {
  document.documentElement.style.setProperty('--content-background', 'rgb(251, 241, 199)')
  // The first cell belongs to "rye", an unchanged line, so no colour for added or removed lines
  // applies to it.
  const [unchanged] = await numberCells('bread.ts', '@@ -1,2 +1,3 @@\n rye\n spelt\n+oats')
  expect(getComputedStyle(unchanged!).backgroundColor).toBe('rgb(251, 241, 199)')
})

const canvas = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!

/** Returns colours that CSS has computed, painted over each other in whatever colour space, as hex digits. */
function toHex(...colors: string[]): string {
  // The bottom colour comes first. All are painted on the same pixel, so an opaque colour hides
  // those before it and a translucent one mixes with them.
  for (const color of colors) {
    canvas.fillStyle = color
    canvas.fillRect(0, 0, 1, 1)
  }
  const [red, green, blue] = canvas.getImageData(0, 0, 1, 1).data
  return rgbToHex(red!, green!, blue!)
}

/** Returns the elements with text that is hard to read on one of the backgrounds, in any theme. */
function findUnreadable(appearance: 'light' | 'dark', tokens: readonly Element[], grounds: () => string[]) {
  return THEME_PRESETS.flatMap(({ id }) => {
    applyThemePreset(document.documentElement, appearance, id)
    // The backgrounds come from a function because they must be read again after each theme is
    // applied.
    const shades = grounds().map((ground) => toHex(ground))
    return tokens.flatMap((token) => {
      // This is the colour that the letters are painted with. It equals `color` unless a style
      // sets it separately.
      const color = toHex(getComputedStyle(token).getPropertyValue('-webkit-text-fill-color'))
      // The background with the lowest contrast decides, so a token must be readable on added and
      // on removed lines.
      const contrast = Math.min(...shades.map((shade) => contrastRatio(color, shade)))
      const name = token.className || token.textContent
      // The decision uses the exact ratio, but the message rounds it: 4.46 fails and is reported
      // as 4.5.
      return contrast < 4.5 ? `${id} ${name} ${contrast.toFixed(1)}` : []
    })
  })
}

function useAppearance(appearance: 'light' | 'dark') {
  document.documentElement.dataset.theme = appearance
  onTestFinished(() => document.documentElement.removeAttribute('data-theme'))
}

it.each(['light', 'dark'] as const)(
  'keeps code readable on changed lines in every %s theme',
  (appearance) => {
    useAppearance(appearance)
    // Collects the token classes from the loaded style sheets, so a class that is added to them
    // later is tested without changing this list.
    const styles = [...document.styleSheets].flatMap(({ cssRules }) =>
      [...cssRules].map((rule) => rule.cssText),
    )
    const tokens = new Set(styles.join('').match(/hljs-[a-z_-]+/g))
    // Without any tokens, the checks below would pass with nothing tested.
    expect(tokens.size).toBeGreaterThan(20)
    const wrapper = document.createElement('div')
    wrapper.className = 'diff-tailwindcss-wrapper'
    wrapper.dataset.theme = appearance
    // Each <i> stands for code on a changed line, and the <b> in it for a changed word. The <b>
    // has no class, so a failure names it by its text, which is the name of the token. The empty
    // <p> only serves to compute backgrounds within the same wrapper.
    wrapper.innerHTML = `<div class="diff-style-root"><p></p><div class="diff-line-syntax-raw">${[...tokens].map((token) => `<i class="${token}"><b data-diff-highlight>${token}</b></i>`).join('')}</div></div>`
    document.body.append(wrapper)
    onTestFinished(() => wrapper.remove())
    const [line] = wrapper.querySelectorAll('p')
    const grounds = (shade: string) =>
      ['add', 'del'].map((kind) => {
        // A variable's value may refer to other variables. Setting it as a background makes the
        // browser resolve it to a colour that the canvas can paint.
        line!.style.backgroundColor = `var(--diff-${kind}-${shade}--)`
        return getComputedStyle(line!).backgroundColor
      })
    const [ofLines, ofWords] = ['i', 'b'].map((tag) => [...wrapper.querySelectorAll(tag)])
    expect(findUnreadable(appearance, ofLines!, () => grounds('content'))).toEqual([])
    expect(findUnreadable(appearance, ofWords!, () => grounds('content-highlight'))).toEqual([])
  },
)

const SAMPLES = {
  tsx: "// Rye\nexport const bake = async (loaf: Loaf) => <Oven heat={240} name='rye'>{/r.e/}</Oven>",
  css: '.rye > a:hover { color: #fff; --heat: 2px }',
  diff: '@@ -1 +1 @@\n-rye\n+oats',
  markdown: '# Rye\n> *salt* **water** `flour`\n- [oats](a.md)',
}

it.each(['light', 'dark'] as const)(
  'keeps code in conversations readable in every %s theme',
  async (appearance) => {
    useAppearance(appearance)
    const { container } = await render(
      Object.entries(SAMPLES).map(([lang, text]) => <CodeFrame key={lang} lang={lang} text={text} />),
    )
    const blocks = () => container.querySelectorAll('[data-highlighted=true]')
    // Highlighting finishes some time after rendering. Wait until all four samples have it, or
    // tokens would be missing from the check.
    await expect.poll(() => blocks().length, { timeout: 20_000 }).toBe(Object.keys(SAMPLES).length)
    const tokens = [...container.querySelectorAll('code [style]')]
    const frame = container.querySelector('.quorvane-code-frame')!
    const page = container.appendChild(document.createElement('div'))
    page.style.background = 'var(--content-background)'
    // Paints the frame over the page, in case the frame's background is translucent.
    const grounds = () => [toHex(...[page, frame].map((each) => getComputedStyle(each).backgroundColor))]
    expect(findUnreadable(appearance, tokens, grounds)).toEqual([])
  },
)

it('leaves no space for old line numbers in a new file', async () => {
  const [changed] = await numberCells('bread.ts', '@@ -1,2 +1,3 @@\n rye\n spelt\n+oats')
  const [added] = await numberCells('/dev/null', '@@ -0,0 +1,2 @@\n+rye\n+spelt')
  // If the cell of the changed file is 50 pixels wide, that of the new file must be narrower than
  // 35.
  expect(added!.clientWidth).toBeLessThan(changed!.clientWidth * 0.7)
})

it("the buttons for hidden lines show our texts, not the diff library's, even after a click", async () => {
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
  // Looks the buttons up anew on each call, because a click changes which ones there are.
  const buttons = () => [...container.querySelectorAll<HTMLElement>('[data-title]')]
  const names = () => buttons().flatMap(({ title, dataset }) => [title, dataset.title])
  await expect.poll(names).toContain('Expand up')
  buttons()[0]!.click()
  await expect.poll(names).toContain('Expand all')
  // Upper and lower case matter here: "Expand up" passes, but a title with "Up" fails.
  expect(names().join()).not.toMatch(/Up|Down|All/)
})
