/*
 * Checks in a real browser that the list scrolls to a pattern after it is entered, whether it is
 * new or already listed. The theme's styles are needed, because they limit the height of the list.
 */
import { useState } from 'react'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { SearchSettingsEditor } from './SearchSettingsEditor.tsx'

const MANY = Object.fromEntries(Array.from({ length: 30 }, (_, index) => [`**/old-${index}`, true]))

/**
 * Holds the value as a parent would, so that an added pattern gets a row.
 */
function Editor() {
  const [value, setValue] = useState<Record<string, boolean>>(MANY)
  return (
    <SearchSettingsEditor
      useIgnoreFiles
      useIgnoreFilesNote=""
      onUseIgnoreFilesChange={() => {}}
      value={value}
      baseline={{}}
      onValueChange={setValue}
    />
  )
}

it.each(['**/new', '**/old-3'])(
  'scrolls to the pattern %s in a long list after adding it',
  async (pattern) => {
    await render(<Editor />)
    document.querySelector('ul')!.scrollTop = 300
    await page.getByRole('textbox').fill(pattern)
    await page.getByRole('button', { name: 'Add', exact: true }).click()
    const row = page.getByText(pattern, { exact: true })
    await expect.element(row).toBeInViewport({ ratio: 1 })
  },
)
