/*
 * Runs menus in a real browser to check when they open as a popover beside their trigger and when
 * as a bottom sheet, and how options are picked in them. Tests choose between the two by changing
 * the shared `client` object, which the mocked modules read on each call. A hook restores that
 * object after each test, so a setting never carries over to the next one. The settings have to be
 * assigned before rendering, because changing the object doesn't make React render again.
 */
import { type ReactNode, useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { Button } from './Button.tsx'
import { OptionChoice } from './optionLists.tsx'
import { ResponsiveMenuSurface } from './ResponsiveMenuSurface.tsx'
import { SheetSelect } from './select/SheetSelect.tsx'

/**
 * Vitest moves `vi.mock` calls above the imports, so the object that the mocks read must be
 * created that early too.
 */
const client = vi.hoisted(() => ({ isRemote: false, hasMouse: true }))
// Keeps the rest of the real module and replaces one function. It reads `client` when it is
// called, so a test can still change the setting after the module has loaded.
vi.mock('../../runtime/clientRuntime.ts', async (load) => ({
  ...(await load<object>()),
  isRemoteHttpWebsocketTransport: () => client.isRemote,
}))
// Lets each test choose whether there is a mouse, because the test browser always reports one.
vi.mock('../util/useMediaQuery.ts', () => ({ useMediaQuery: () => client.hasMouse }))
// Changes the object in place, because the mocks hold on to this one. A new object would have no
// effect on them.
afterEach(() => void Object.assign(client, { isRemote: false, hasMouse: true }))

function Menu({ trigger }: { trigger: ReactNode }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <div style={{ padding: 300 }}>
      <ResponsiveMenuSurface isOpen={isOpen} onOpenChange={setOpen} label="Effort" trigger={trigger}>
        Longer thinking
      </ResponsiveMenuSurface>
    </div>
  )
}

/**
 * Ignores its props. A surface that could open only by passing a ref or a handler to its trigger
 * would fail with this one.
 */
const Chip = () => <button type="button">Open</button>

it.each([
  { name: 'our button component', trigger: <Button>Open</Button> },
  { name: 'a native button', trigger: <button type="button">Open</button> },
  { name: 'another component', trigger: <Chip /> },
])('a menu opens beside $name after a click or the Enter key', async ({ trigger }) => {
  await render(<Menu trigger={trigger} />)
  const button = page.getByRole('button', { name: 'Open' })
  // Measured before the menu opens, as the reference for its position.
  const { left } = button.element().getBoundingClientRect()
  const menu = page.getByRole('dialog', { name: 'Effort' })
  await button.click()
  await expect.element(menu).toBeVisible()
  // Polls because the menu may still be moving when it becomes visible. With a button at 300 px, a
  // left edge between 292 and 308 px passes.
  await expect.poll(() => Math.abs(menu.element().getBoundingClientRect().left - left)).toBeLessThan(8)
  await userEvent.keyboard('{Escape}')
  await expect.element(menu).not.toBeInTheDocument()
  // The next key press goes to whatever has the focus, so Enter can reopen the menu only once the
  // button has it back.
  await expect.element(button).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(menu).toBeVisible()
})

// Each row holds the end of the test's name, the client settings and whether a sheet is expected.
// The last row shows that a missing mouse alone isn't enough for a sheet.
it.each([
  ['beside its button in a browser with a mouse', { isRemote: true, hasMouse: true }, false],
  ['as a sheet in a browser without a mouse', { isRemote: true, hasMouse: false }, true],
  ['beside its button in the desktop app', { isRemote: false, hasMouse: false }, false],
])('in a wide window, a menu opens %s', async (_name, setting, isSheet) => {
  Object.assign(client, setting)
  await render(<Menu trigger={<Button>Open</Button>} />)
  await page.getByRole('button', { name: 'Open' }).click()
  await expect.element(page.getByText('Longer thinking')).toBeVisible()
  expect(document.querySelector('.m-sheet') !== null).toBe(isSheet)
})

it('a menu resets its content when it is reopened while its sheet is still closing', async () => {
  Object.assign(client, { isRemote: true, hasMouse: false })
  const menu = (isOpen: boolean) => (
    <ResponsiveMenuSurface isOpen={isOpen} onOpenChange={() => {}} label="Branch" trigger={<Chip />}>
      <input aria-label="Search" />
    </ResponsiveMenuSurface>
  )
  const { rerender } = await render(menu(true))
  const search = page.getByRole('textbox', { name: 'Search' })
  await search.fill('neap')
  // Nothing waits between these two renders, so the sheet reopens before its closing animation can
  // end. The field is uncontrolled: if its element were kept, it would still contain "neap".
  await rerender(menu(false))
  await rerender(menu(true))
  await expect.element(search).toHaveValue('')
})

it('a sheet shows the newly selected option while it closes', async () => {
  Object.assign(client, { isRemote: true, hasMouse: false })
  function Bread() {
    const [value, setValue] = useState('rye')
    const options = ['rye', 'spelt'].map((id) => ({ id, label: id }))
    return <SheetSelect aria-label="Bread" options={options} value={value} onChange={setValue} />
  }
  await render(<Bread />)
  await page.getByRole('button', { name: 'Bread' }).click()
  const chosen: (string | undefined)[] = []
  // The sheet exists only briefly after the choice, so polling could miss it. The observer instead
  // notes the pressed option at every change of the page.
  const changes = new MutationObserver(() =>
    chosen.push(document.querySelector('.m-sheet [aria-pressed=true]')?.textContent),
  )
  changes.observe(document.body, { subtree: true, childList: true, attributes: true })
  await page.getByRole('button', { name: 'spelt' }).click()
  await expect.poll(() => document.querySelector('.m-sheet')).toBeNull()
  // The list may also contain "rye" from before the choice and undefined from after the sheet was
  // removed, so only the presence of "spelt" is checked.
  expect(chosen).toContain('spelt')
})

it('selects an option when the mouse button is released, not when it is pressed', async () => {
  const choose = vi.fn()
  const options = ['bakery', 'tides'].map((id) => ({ id, label: id }))
  await render(
    <OptionChoice inSheet={false} label="Project" options={options} value="bakery" onSelect={choose} />,
  )
  const option = page.getByRole('option', { name: 'tides' })
  // By default a scripted pointer event has no pointer type and no pressure. These values make it
  // resemble a press of a real mouse button.
  const press = { bubbles: true, pointerType: 'mouse', width: 1, height: 1, pressure: 0.5, detail: 1 }
  // Sent by hand, because `click()` presses and releases in one call and leaves no moment in
  // between to check.
  option.element().dispatchEvent(new PointerEvent('pointerdown', press))
  expect(choose).not.toHaveBeenCalled()
  option.element().dispatchEvent(new PointerEvent('pointerup', press))
  await option.click()
  expect(choose).toHaveBeenCalledWith('tides')
})
