/*
 * Checks how paths in messages turn into buttons, from the rendered text through to the question
 * sent to the host. The first two tests provide only a callback for opening files, and the last
 * one adds a home folder and a simulated host.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { callHost } from '../../../runtime/bridge.ts'
import { ItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { ItemMarkdownInner } from '../ItemMarkdownInner.tsx'
import { PlainTextWithLinks } from '../PlainTextWithLinks.tsx'

// With `spy`, the module keeps its real functions, and a single test can still replace the host's
// answer.
vi.mock('../../../runtime/bridge.ts', { spy: true })

// The written form of the line numbers must survive: `15:21` is a line and a column, while `15-21`
// is a range, and the button shows each as it was written.
it.each([
  ['a pasted error', 'at total (src/cart.ts:15:21)', PlainTextWithLinks, '15:21'],
  ['an answer', 'at total (src/cart.ts:15:21)', ItemMarkdownInner, '15:21'],
  ['code in an answer', 'at total (`src/cart.ts:15:21`)', ItemMarkdownInner, '15:21'],
  ['an answer with a range of lines', 'at total (src/cart.ts:15-21)', ItemMarkdownInner, '15-21'],
])('shows a file and its line numbers as one button in %s', async (_where, text, Text, lines) => {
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
])('shows the line number of %s only once', async (text, name) => {
  await render(
    <ItemMarkdownContext value={{ openProjectRelativePath: () => undefined }}>
      <ItemMarkdownInner text={text} />
    </ItemMarkdownContext>,
  )
  await expect.element(page.getByRole('button', { name, exact: true })).toBeVisible()
})

it('links only files that exist, even in a thread without a project', async () => {
  // Collects the paths of all questions in a set, because the order and grouping of the host calls
  // don't matter here.
  const asked = new Set<string>()
  vi.mocked(callHost).mockImplementation((async (_name: string, { paths }: { paths: string[] }) => {
    for (const path of paths) asked.add(path)
    // The answer has one entry for each path in the same order, with null for a path that doesn't
    // exist.
    return { found: paths.map((path) => (path.startsWith('~/') ? { path: 'plan.md', type: 'file' } : null)) }
  }) as never)
  // The random name gives this test a location that no other test asks about.
  const home = { kind: 'posix', path: `/home/${crypto.randomUUID()}` } as const
  await render(
    <ItemMarkdownContext value={{ mediaLocation: home, openProjectRelativePath: () => undefined }}>
      <ItemMarkdownInner text="I wrote ~/plan.md in Node.js" />
    </ItemMarkdownContext>,
  )
  // A mere name isn't searched in all of the home folder.
  await expect.poll(() => [...asked].toSorted()).toEqual(['./Node.js', '~/plan.md'])
  await expect.element(page.getByRole('button', { name: '~/plan.md' })).toBeVisible()
  // The one button is the plan, so `Node.js` has stayed plain text after the host's null.
  expect(page.getByRole('button').elements()).toHaveLength(1)
})
