import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { ItemMarkdownInner } from '../ItemMarkdownInner.tsx'
import { PlainTextWithLinks } from '../PlainTextWithLinks.tsx'

it.each([
  ['a pasted error', 'at total (src/cart.ts:15:21)', PlainTextWithLinks, '15:21'],
  ['an answer', 'at total (src/cart.ts:15:21)', ItemMarkdownInner, '15:21'],
  ['code in an answer', 'at total (`src/cart.ts:15:21`)', ItemMarkdownInner, '15:21'],
  ['an answer with lines', 'at total (src/cart.ts:15-21)', ItemMarkdownInner, '15-21'],
])('keeps the whole place in a file with its name in %s', async (_where, text, Text, lines) => {
  const { container } = await render(
    <ItemMarkdownContext value={{ openProjectRelativePath: () => undefined }}>
      <Text text={text} />
    </ItemMarkdownContext>,
  )
  await expect
    .element(page.getByRole('button', { name: `src/cart.ts · L${lines}`, exact: true }))
    .toBeVisible()
  // This also checks what the user would copy, because a selection copies the `textContent`.
  expect(container.textContent.trim()).toBe(text.replaceAll('`', ''))
})

it.each([
  ['[cart.ts:12](src/cart.ts#L12)', 'cart.ts · L12'],
  ['[the total](src/cart.ts#L12)', 'the total · L12'],
])('shows the line of %s once', async (text, name) => {
  await render(
    <ItemMarkdownContext value={{ openProjectRelativePath: () => undefined }}>
      <ItemMarkdownInner text={text} />
    </ItemMarkdownContext>,
  )
  await expect.element(page.getByRole('button', { name, exact: true })).toBeVisible()
})
