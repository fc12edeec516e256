/*
 * Opens the text menu on real elements in a browser, and checks which entries it offers and what
 * some of them do. Each test goes through `openOn`, which renders the content beside the menu,
 * sets a selection and sends a `contextmenu` event to the element with the id `target`. Tests of
 * an action then click an entry and poll for the result, because the action starts only after the
 * menu has closed.
 */
import type { ReactNode } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { NativeTextMenu } from './NativeTextMenu.tsx'

/**
 * Returns the labels of the enabled entries, or an empty list if the menu didn't open.
 */
async function openOn(content: ReactNode, select?: (target: HTMLElement) => void) {
  await render(
    <div style={{ userSelect: 'text' }}>
      {content}
      <NativeTextMenu />
    </div>,
  )
  const target = document.getElementById('target')!
  getSelection()?.removeAllRanges()
  select?.(target)
  // `dispatchEvent` returns false if a listener prevented the default, which the menu does when it
  // opens. Without this check, the cases where no menu appears would wait for one until they time
  // out.
  const hasOpened = !target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  if (hasOpened) await expect.element(page.getByRole('menu')).toBeVisible()
  const enabled = document.querySelectorAll('[role="menuitem"]:not([aria-disabled="true"])')
  // The text of an entry includes its shortcut, so `CopyCtrl+C` is cut down to `Copy`.
  return [...enabled].map((item) => item.textContent.replace(/(Ctrl|Cmd)\+.$/, ''))
}
const selectValue = (target: HTMLElement) => (target as HTMLInputElement).select()
const selectText = (target: HTMLElement) => getSelection()?.selectAllChildren(target)

// Disabled entries don't count here: the menu of the empty field also shows Cut, Copy and Select
// all, but only Paste can be used. The password is selected and still offers no Copy.
it.each([
  ['an empty field', <input key="" id="target" />, undefined, ['Paste']],
  [
    'a password',
    <input key="" id="target" type="password" defaultValue="x" />,
    selectValue,
    ['Paste', 'Select all'],
  ],
  ['read-only text', <textarea key="" id="target" readOnly value="x" />, selectValue, ['Copy', 'Select all']],
  [
    'a link',
    <a key="" id="target" href="mailto:a@example.com">
      a
    </a>,
    undefined,
    ['Copy link', 'Select all'],
  ],
  [
    'a data URL',
    <a key="" id="target" href="data:,x">
      a
    </a>,
    undefined,
    ['Select all'],
  ],
  [
    'a button',
    <button key="" id="target" type="button">
      a
    </button>,
    undefined,
    [],
  ],
  [
    'a terminal',
    <p key="" id="target" data-own-context-menu>
      a
    </p>,
    selectText,
    [],
  ],
])('the context menu of %s offers $3', async (_what, content, select, offered) => {
  expect(await openOn(content, select)).toEqual(offered)
})

it('Cut removes the text that was selected when the menu opened', async () => {
  // The selection from 0 to 4 includes the space after `one`, so exactly `two` remains.
  await openOn(<input id="target" aria-label="Name" defaultValue="one two" />, (target) => {
    target.focus()
    ;(target as HTMLInputElement).setSelectionRange(0, 4)
  })
  await userEvent.click(page.getByRole('menuitem', { name: 'Cut' }))
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveValue('two')
})

it('pastes a screenshot into an editor that takes pictures', async () => {
  const screenshot = { types: ['image/png'], getType: async () => new Blob(['x'], { type: 'image/png' }) }
  // Without text on the clipboard, Paste goes on to look for pictures.
  vi.spyOn(navigator.clipboard, 'readText').mockResolvedValue('')
  vi.spyOn(navigator.clipboard, 'read').mockResolvedValue([screenshot as unknown as ClipboardItem])
  const pasted: File[] = []
  await openOn(
    <div
      id="target"
      contentEditable
      onPaste={({ clipboardData }) => void pasted.push(...clipboardData.files)}
    />,
  )
  await userEvent.click(page.getByRole('menuitem', { name: 'Paste' }))
  await expect.poll(() => pasted.map(({ type }) => type)).toEqual(['image/png'])
})

it('"Add to chat" quotes the selected text of a conversation in its composer', async () => {
  useComposerInputInboxStore.getState().drain('t1')
  // The spaces around the words must not reach the composer, which expects `Quote me`.
  const conversation = (
    <div data-thread-id="t1">
      <p id="target"> Quote me </p>
    </div>
  )
  await openOn(conversation, selectText)
  await userEvent.click(page.getByRole('menuitem', { name: 'Add to chat' }))
  await expect
    .poll(() => useComposerInputInboxStore.getState().itemsByComposer['t1'])
    .toEqual([[{ kind: 'text', content: 'Quote me', selection: true }]])
})
