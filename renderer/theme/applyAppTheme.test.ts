/*
 * Checks how themes are looked up, and that the palettes derived from them stay readable and agree
 * with the style sheet. The colour functions also serve as the measure for the palettes.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { resolveThemePreset } from './applyAppTheme.ts'
import { contrastRatio, findReadableMix, hexToRgb, mixColors } from './colors.ts'
import { deriveThemePalette, THEME_VARIABLES } from './deriveThemePalette.ts'
import { THEME_PRESETS } from './themePresets.ts'

it('finds a theme by its current or a former id', () => {
  const nord = THEME_PRESETS.find(({ id }) => id === 'nord')!
  const custom = { ...nord, id: 'custom:mine', version: 1 as const, label: 'Mine' }
  expect(resolveThemePreset('custom:mine', [custom]).label).toBe('Mine')
  expect(resolveThemePreset('custom:mine').id).toBe('default')
  expect(resolveThemePreset('embervale-legacy').id).toBe('quorvane-legacy')
})

it('keeps text readable in every theme', () => {
  for (const preset of THEME_PRESETS) {
    for (const appearance of ['light', 'dark'] as const) {
      const variables = deriveThemePalette(preset[appearance], appearance)
      const muted = contrastRatio(variables['--muted'], variables['--content-background'])
      expect(muted, `${preset.label}, ${appearance}`).toBeGreaterThanOrEqual(4.5)
      // Comparing arrays checks the order of the names as well as their presence.
      expect(Object.keys(variables)).toEqual([...THEME_VARIABLES])
    }
  }
})

it('highlights the active row with the colour that has more contrast', () => {
  const { dark } = THEME_PRESETS[0]!
  const variables = deriveThemePalette(dark, 'dark')
  const tint = mixColors(dark.fg, dark.content!, 0.075)
  const fill = variables['--content-surface-fill']
  const contrasts = [tint, fill].map((color) => contrastRatio(dark.content!, color))
  // The expected value is worked out from both candidates, so the test holds whichever of them
  // wins in this preset.
  expect(variables['--sidebar-row-active']).toBe(contrasts[0]! > contrasts[1]! ? tint : fill)
  expect(deriveThemePalette({ ...dark, sidebarRowActive: '#123456' }, 'dark')).toMatchObject({
    '--sidebar-row-active': '#123456',
    '--sidebar-row-active-override': '#123456',
  })
})

it('uses the same background for the default theme as `colors.css`', () => {
  const sheet = readFileSync(new URL('./colors.css', import.meta.url), 'utf8')
  for (const appearance of ['light', 'dark'] as const) {
    // Cutting at the selector makes the pattern find the first background after it, not one of an
    // earlier block.
    const block = sheet.slice(sheet.indexOf(`[data-theme='${appearance}']`))
    const background = /--background: (#\w+);/.exec(block)?.[1]
    expect(background).toBe(resolveThemePreset('default')[appearance]['--background'])
  }
})

it('mixes colours until the result is readable, but no more than allowed', () => {
  expect(hexToRgb('#abc')).toEqual(hexToRgb('aabbcc'))
  // White over black first reaches 4.5 at a fraction of 0.46: #757575 has a contrast of about
  // 4.56, while 0.45 gives about 4.43.
  const enough = findReadableMix('#ffffff', [{ color: '#000000', floor: 4.5 }], { min: 0.3, max: 0.85 })
  expect(contrastRatio(enough.color, '#000000')).toBeCloseTo(4.5, 0)
  // Even unmixed, #111111 has a contrast of only about 1.1 on black, so the search runs out and
  // returns its maximum.
  const never = findReadableMix('#111111', [{ color: '#000000', floor: 4.5 }], { min: 0.3, max: 0.85 })
  expect(never.fraction).toBe(0.85)
})
