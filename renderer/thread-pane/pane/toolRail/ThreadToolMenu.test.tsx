/*
 * Checks in a real browser that choosing a thread tool leaves the keyboard focus in the message
 * box, both on a desktop and in tablet mode. It types, opens the menu, picks a tool, and types
 * again without another click.
 */
import { Folder } from 'lucide-react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { enterTablet } from '../../../frame/testPointer.ts'
import '../../../theme/theme.css'
import { ThreadToolMenu } from './ThreadToolMenu.tsx'

it.each([
  ['a desktop', () => undefined],
  ['a tablet with a keyboard, where the menu is a sheet', enterTablet],
])('keeps the focus in the message box after the user has chosen a tool on %s', async (_name, enter) => {
  enter()
  const onHidePanel = vi.fn()
  // Choosing the tool renders this again with `active` true, which also sets `hidesPanel`. From
  // then on, a press of the button would call `onHidePanel`.
  const show = (active: boolean) => (
    <>
      <div contentEditable role="textbox" />
      <ThreadToolMenu
        threadId="t"
        tools={[
          { id: 'files', label: 'Files', icon: Folder, active, activate: () => screen.rerender(show(true)) },
        ]}
        hidesPanel={active}
        onHidePanel={onHidePanel}
      />
    </>
  )
  const screen = await render(show(false))
  const message = page.getByRole('textbox')
  await message.click()
  await userEvent.keyboard('Move')
  await page.getByRole('button', { name: 'Thread tools' }).click()
  await page.getByRole('menuitem', { name: 'Files' }).click()
  await expect.element(message).toHaveFocus()
  // The leading space matters: on a focused button, it would count as a press.
  await userEvent.keyboard(' it')
  await expect.element(message).toHaveTextContent('Move it')
  expect(onHidePanel).not.toHaveBeenCalled()
})
