/*
 * Renders controls with the real style sheet in a browser and compares their computed styles,
 * since these rules depend on the cascade, on pseudo-elements and on media features. The tests
 * share one document, so changes to the page are undone after each.
 */
import { Input } from '@heroui/react/input'
import { TextField } from '@heroui/react/textfield'
import { afterEach, expect, it, onTestFinished } from 'vitest'
import { cdp } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PixelLoader } from '../frame/controls/PixelLoader.tsx'
import { SwitchLabel } from '../frame/controls/SwitchLabel.tsx'
import './theme.css'

/**
 * Reads the first match, so a selector must name the intended element. `part` selects a
 * pseudo-element.
 */
const styleOf = (selector: string, part?: string) => getComputedStyle(document.querySelector(selector)!, part)
afterEach(() => document.documentElement.removeAttribute('data-theme'))

it("shows the loader's glow only in the dark appearance", async () => {
  await render(<PixelLoader />)
  document.documentElement.dataset.theme = 'dark'
  expect(styleOf('svg > g').filter).toContain('url(')
  document.documentElement.dataset.theme = 'light'
  expect(styleOf('svg > g').filter).toBe('none')
})

it('marks placeholders and invalid fields by more than their colour', async () => {
  await render(
    <>
      <TextField aria-label="Name">
        <Input placeholder="my-project" />
      </TextField>
      <TextField aria-label="Branch" isInvalid>
        <Input />
      </TextField>
    </>,
  )
  // The valid field is the one with a placeholder, so it also serves as the comparison for the
  // invalid field.
  expect(styleOf('[placeholder]', '::placeholder').fontWeight).not.toBe(styleOf('[placeholder]').fontWeight)
  expect(styleOf('[aria-invalid]').backgroundImage).not.toBe(styleOf('[placeholder]').backgroundImage)
})

it("shows the state of a switch even if the system overrides the page's colours", async () => {
  const emulate = async (value: string) => {
    await cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'forced-colors', value }] })
  }
  // The emulation affects the whole page, so its reset is registered before it starts.
  onTestFinished(() => emulate('none'))
  await emulate('active')
  await render(
    <>
      <SwitchLabel isSelected />
      <SwitchLabel isSelected={false} />
    </>,
  )
  const looks = [...document.querySelectorAll('.switch__control')].map((control) => {
    const { backgroundColor, borderStyle } = getComputedStyle(control)
    return { backgroundColor, borderStyle }
  })
  // Forced colours replace the page's own, so the border must outline both switches, and their
  // fills must still differ.
  expect(looks.map(({ borderStyle }) => borderStyle)).toEqual(['solid', 'solid'])
  expect(looks[0]!.backgroundColor).not.toBe(looks[1]!.backgroundColor)
})
