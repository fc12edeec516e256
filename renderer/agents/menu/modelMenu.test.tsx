/*
 * Exercises the model menu in a real browser page, with two agents of 3 and 1000 models. Most
 * tests open the menu through openMenu, act with the keyboard or pointer, and then check the page,
 * the settings store and the calls to the returned onChange mock. The store outlives a single
 * test, so its favourites and recent models are emptied before each one. Assertions that depend on
 * rendering are polled, because the page updates after the input.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { testCapabilities } from '../testAgent.ts'
import { ModelMenu } from './ModelMenu.tsx'
import type { ModelMenuProps } from './modelMenuProps.ts'

const many = Array.from({ length: 1000 }, (_, index) => `m${index}`)
const providers = [
  { kind: 'claude', label: 'Claude', capabilities: testCapabilities(['c1', 'c2', 'c3']) },
  { kind: 'pi', label: 'Pi', capabilities: testCapabilities(many) },
]
const favorite = (modelId: string) => ({ agentKind: 'claude', modelId, presentationMode: 'gui' as const })
const favoriteIds = () => useSharedSettingsStore.getState().favoriteModels.map(({ modelId }) => modelId)
/**
 * The comma ends the model's name, so `M77` doesn't match "M770, Pi". A model can be listed in
 * several sections, and the first row is taken.
 */
const option = (name: string) => page.getByRole('option', { name: new RegExp(`^${name},`) }).first()
const search = page.getByRole('combobox')
/**
 * Focus needn't be on the option itself: the focused element names the active option by id in
 * `aria-activedescendant`.
 */
const activeName = () =>
  document.getElementById(document.activeElement?.getAttribute('aria-activedescendant') ?? '')?.ariaLabel

beforeEach(async () => {
  // The number of rendered rows and what counts as visible depend on the window's size, so it is
  // fixed.
  await page.viewport(1000, 800)
  useSharedSettingsStore.setState({ favoriteModels: [], recentModels: [] })
})

async function openMenu(props: Partial<ModelMenuProps> = {}) {
  const onChange = vi.fn()
  await render(
    <div style={{ paddingTop: 500 }}>
      <ModelMenu
        providers={providers}
        currentAgentKind="claude"
        currentModel="c1"
        presentationMode="gui"
        onChange={onChange}
        {...props}
      />
    </div>,
  )
  await page.getByRole('button', { name: 'Model' }).click()
  // Keystrokes go to the focused element, so tests may type only once the search field has the
  // focus.
  await expect.element(search).toHaveFocus()
  return onChange
}

it('opens at the current model of a long list, renders few rows, and supports the keyboard', async () => {
  const onChange = await openMenu({ currentAgentKind: 'pi', currentModel: 'm500' })
  await expect.element(option('M500')).toBeInViewport()
  // The two agents have 1003 models in total, so a count below 60 shows that only the rows near
  // the viewport are rendered.
  expect(page.getByRole('option').elements().length).toBeLessThan(60)
  expect(document.querySelector('[data-sticky-windowed-header]')?.textContent).toBe('Pi')

  await userEvent.keyboard('{ArrowUp}')
  await expect.poll(activeName).toBe('M499, Pi')
  // The ArrowDown after End must stay on the last model and not wrap around to the first.
  await userEvent.keyboard('{Tab}{End}{ArrowDown}')
  await expect.element(option('M999')).toBeInViewport()
  // Home goes to c1, and three steps lead over c2 and c3 to m0. The Pi heading in between doesn't
  // count as a step.
  await userEvent.keyboard('{Home}{ArrowDown}{ArrowDown}{ArrowDown}{Enter}')
  await expect
    .poll(() => onChange.mock.calls)
    .toEqual([[{ agentKind: 'pi', model: 'm0', selectionIntent: 'exact' }]])
  await expect.element(page.getByRole('button', { name: 'Model' })).toHaveFocus()
})

it('selects the first match on Enter, and nothing if no model matches', async () => {
  const onChange = await openMenu()
  await userEvent.keyboard('m77x{Enter}')
  await expect.element(page.getByText('No matching models.')).toBeVisible()
  // Removing the x leaves "m77", which also matches m770 to m779, but m77 comes first in the list.
  // The expected array has exactly one call, so this also proves that the first Enter selected
  // nothing.
  await userEvent.keyboard('{Backspace}{Enter}')
  await expect.poll(() => onChange.mock.calls).toMatchObject([[{ model: 'm77' }]])
})

it('still searches after a click on a heading', async () => {
  const onChange = await openMenu()
  // The click must not leave the keyboard input without a target: the typed text still has to
  // reach the search field.
  await page.getByText('Pi', { exact: true }).first().click()
  await userEvent.keyboard('m77{Enter}')
  await expect.poll(() => onChange.mock.calls).toMatchObject([[{ model: 'm77' }]])
})

it('shows the description of the model that is selected with the keyboard', async () => {
  const tooltipDescription = 'Thinks longer'
  const models = [
    { id: 'quick', label: 'Quick' },
    { id: 'deep', label: 'Deep', tooltipDescription },
  ]
  await openMenu({
    providers: [{ kind: 'claude', label: 'Claude', capabilities: testCapabilities([], { models }) }],
    currentModel: 'quick',
  })
  // The menu opens at Quick, so one step reaches Deep without the pointer hovering over it.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('tooltip')).toHaveTextContent(tooltipDescription)
})

it("doesn't move rows when a favourite is added, but removes a recent model at once", async () => {
  // The recent model is c3, so C2 has just one row and the group locators below are unambiguous.
  useSharedSettingsStore.setState({ recentModels: [favorite('c3')] })
  const onChange = await openMenu()
  await page.getByRole('group', { name: /^C2/ }).getByRole('button', { name: 'Add to favourites' }).click()
  await expect
    .element(page.getByRole('group', { name: /^C2/ }).getByRole('button', { name: 'Remove from favourites' }))
    .toBeVisible()
  expect(favoriteIds()).toEqual(['c2'])
  // The store already holds c2, but the section is not shown while the menu stays open, since it
  // would push the rows down under the pointer.
  await expect.element(page.getByText('Favourites', { exact: true })).not.toBeInTheDocument()

  await page.getByRole('button', { name: 'Remove from recent' }).click()
  await expect.element(page.getByText('Recent', { exact: true })).not.toBeInTheDocument()
  expect(useSharedSettingsStore.getState().recentModels).toEqual([])
  // The buttons inside a row must not select its model.
  expect(onChange).not.toHaveBeenCalled()
})

it('reorders favourites with the keyboard and the pointer, and Escape only cancels the drag', async () => {
  useSharedSettingsStore.setState({ favoriteModels: ['c1', 'c2', 'c3'].map(favorite) })
  const onChange = await openMenu()
  // Space picks up C1 at position 1. The first two steps take it to position 3, and the third has
  // no further effect.
  await userEvent.keyboard('{Tab}{Tab} {ArrowDown}{ArrowDown}{ArrowDown}')
  await expect.element(page.getByRole('status')).toHaveTextContent('C1 is at position 3 of 3.')
  // The menu must remain open here, because the next keys pick up the same row again.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('status')).toHaveTextContent("The order hasn't changed.")
  await userEvent.keyboard(' {ArrowDown} ')
  await expect.poll(favoriteIds).toEqual(['c2', 'c1', 'c3'])

  // The order is now c2, c1, c3, so dropping C3 on C2 puts it in front.
  await userEvent.dragAndDrop(page.getByRole('button', { name: 'Move C3' }), option('C2'))
  await expect.poll(favoriteIds).toEqual(['c3', 'c2', 'c1'])
  expect(onChange).not.toHaveBeenCalled()
})

it('opens the model menu only once for each request, and only when the menu is enabled', async () => {
  const menu = (openSignal: number, isDisabled: boolean) => (
    <ModelMenu
      providers={providers}
      onChange={() => undefined}
      openSignal={openSignal}
      isDisabled={isDisabled}
    />
  )
  const { rerender } = await render(menu(0, true))
  await rerender(menu(1, true))
  // The request arrives while the menu is disabled. It is kept, and opens the menu once it is
  // enabled.
  await expect.element(search).not.toBeInTheDocument()
  await rerender(menu(1, false))
  await expect.element(search).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  // The value is still 1, so disabling and enabling the menu again must not repeat a request that
  // has been served.
  await rerender(menu(1, true))
  await rerender(menu(1, false))
  await expect.element(search).not.toBeInTheDocument()
})
