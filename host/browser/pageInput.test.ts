/*
 * Tests input against a real browser, with pages that write what happened to them into their title
 * or a field. Each test opens its own browser through `openPage`, sends input through the same
 * functions as the host, and then polls the page or the last reported title. Polling matters
 * because a page may ignore input at first, so many steps are repeated until they work and must
 * therefore do no harm when they run twice.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import type { PageQuestion } from '../../renderer/contracts/wire/frames.ts'
import { openLivePage } from './livePage.ts'
import { startPageBrowser } from './pageBrowser.ts'
import { sendMirrorInput, sendPageInput } from './pageInput.ts'
import { clearFolder } from '../testing/clearFolder.ts'

/**
 * Each row is 50 pixels high without margins, so y alone picks the target: 10 is the text, 60 the
 * loaf, 120 the basket and 170 the button. The basket must cancel `dragover`, or the browser
 * wouldn't let anything be dropped on it.
 */
const PAGE = `<title>Bakery</title><body style="margin: 0; font: 20px monospace"><p style="margin: 0; height: 50px">Rye bread</p>
  <div draggable="true" style="height: 50px" ondragstart="event.dataTransfer.setData('text', 'loaf')">Loaf</div>
  <div style="height: 50px" ondragover="event.preventDefault()"
    ondrop="document.title = event.dataTransfer.getData('text')">Basket</div>
  <button style="height: 50px" onclick="document.title = 'paid'">Pay</button>`

/**
 * Starts a browser with an empty data folder and opens one page in it. The callbacks are optional,
 * and tests that don't pass them ignore those events.
 */
async function openPage(
  on: { copied?: (text: string) => void; question?: (asked: PageQuestion) => void } = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-input-'))
  const ignore = () => {}
  const browser = await startPageBrowser(folder, { onPopup: ignore, onPageClosed: ignore, onEnded: ignore })
  // Registered before the page opens, so that the browser also ends if a later step fails. It has
  // to close first, because its profile is in the folder that is then cleared.
  onTestFinished(async () => {
    await browser.close()
    clearFolder(folder)
  })
  // Keeps the latest title. A status change without a title leaves it as it was.
  const shown = { title: '' }
  const page = openLivePage(await browser.newPage(), {
    onStatus: (change) => (shown.title = change.title ?? shown.title),
    onArrived: ignore,
    onCursor: ignore,
    onCopied: (text) => on.copied?.(text),
    onQuestion: (asked) => asked && on.question?.(asked),
    onStuck: ignore,
  })
  await page.run()
  // `buttons` tells which buttons are still held after the event, so it is 1 during a press or a
  // drag and 0 once released. A move counts no clicks.
  const mouse = (action: 'pressed' | 'moved' | 'released', x: number, y: number) =>
    sendPageInput(page, {
      kind: 'mouse',
      action,
      x,
      y,
      button: 'left',
      buttons: action === 'released' ? 0 : 1,
      clicks: action === 'moved' ? 0 : 1,
      modifiers: 0,
    })
  return { page, shown, mouse }
}

it('selects text and drags elements with the mouse', async () => {
  const { page, shown, mouse } = await openPage()
  await page.navigate(`data:text/html,${encodeURIComponent(PAGE)}`)
  await expect.poll(() => shown.title).toBe('Bakery')
  // The page ignores the mouse until it has sent its first picture, so repeat the selection until it works.
  await expect
    .poll(async () => {
      // A monospace letter of 20 pixels is about 12 wide, so dragging from 1 to 37 covers three
      // letters: "Rye".
      await mouse('pressed', 1, 10)
      await mouse('moved', 37, 10)
      await mouse('released', 37, 10)
      return page.call('() => getSelection().toString()')
    })
    .toBe('Rye')

  await mouse('pressed', 10, 60)
  // Moves in several steps, since a browser starts a drag only after the mouse has moved some way
  // with the button down. The last two steps are over the basket.
  for (const y of [70, 90, 110, 120]) await mouse('moved', 10, y)
  await mouse('released', 10, 120)
  await expect.poll(() => shown.title).toBe('loaf')

  // Drag faster than the page can report it. The mouse must still work afterwards.
  await Promise.all([mouse('pressed', 10, 60), mouse('moved', 10, 90), mouse('released', 10, 90)])
  // The quick drag ended at y = 90, still over the loaf, which accepts no drop. So the title
  // remains "loaf" until a click reaches the button.
  await expect
    .poll(async () => {
      await mouse('pressed', 10, 170)
      await mouse('released', 10, 170)
      return shown.title
    })
    .toBe('paid')
})

// Modifier 4 is the Command key in the browser's protocol. The last shortcut has a Cyrillic `key`
// but the code `KeyZ`, so undo only works if the shortcut is recognized by its code.
it('moves the caret and undoes changes with the shortcuts of a Mac', async () => {
  const { page } = await openPage()
  await page.navigate('data:text/html,<textarea autofocus></textarea>')
  const field = () =>
    page.call('() => { const { value, selectionStart: at } = document.activeElement; return [value, at] }')
  await expect.poll(field).toEqual(['', 0])
  // Inserted as an edit, because setting `value` from a script would leave nothing to undo. The
  // caret ends up at 7, behind "Oat".
  await page.call("() => void document.execCommand('insertText', false, 'Rye\\nOat')")
  // Until it has sent its first picture, the page ignores keys and doesn't answer, so try repeatedly.
  const press = (key: string, code: string) => async () => {
    const input = { key, code, keyCode: 0, isRepeat: false, modifiers: 4 } as const
    await Promise.race([sendPageInput(page, { kind: 'key', action: 'down', ...input }), wait(1000)])
    return field()
  }
  // The second line starts at 4, after three letters and the line break. Pressing again there
  // changes nothing, so repeating is harmless.
  await expect.poll(press('ArrowLeft', 'ArrowLeft')).toEqual(['Rye\nOat', 4])
  await expect.poll(press('ArrowUp', 'ArrowUp')).toEqual(['Rye\nOat', 0])
  // The Z key of a Russian keyboard.
  await expect.poll(press('я', 'KeyZ')).toEqual(['', 0])
})

// A date field takes digits from key events, not from inserted text, so this fails if letters are
// merely inserted. The textarea adds the code of each key to the title, which records the keys and
// their order.
it('sends key events when text is typed into a mirrored page', async () => {
  const { page } = await openPage()
  const date =
    '<input type=date autofocus><textarea onkeydown="document.title += event.code + \'.\'"></textarea>'
  await page.navigate(`data:text/html,<title>-</title>${encodeURIComponent(date)}`)
  const valueOf = (field: string) => page.call(`() => document.querySelector('${field}').value`)
  const send = (input: Parameters<typeof sendMirrorInput>[1]) => sendMirrorInput(page, input, () => undefined)
  const type = async (text: string) => {
    for (const letter of text) await send({ kind: 'insert-text', text: letter })
  }
  // Until it has sent its first picture, the page ignores keys and doesn't answer, so try repeatedly.
  await expect
    .poll(async () => {
      // Leaving and entering the field returns to its first part, the month. Otherwise a repeated
      // attempt would continue where the last one stopped.
      await page.call("() => { const field = document.querySelector('input'); field.blur(); field.focus() }")
      await Promise.race([type('12312026'), wait(1000)])
      return valueOf('input')
    })
    .toBe('2026-12-31')

  await page.call("() => document.querySelector('textarea').focus()")
  await type('Rye 5')
  // These characters have no key of their own here, so they add no code to the title, yet must
  // still appear in the field.
  await send({ kind: 'insert-text', text: 'パン' })
  // Home puts the caret before "Rye", so Delete removes the R.
  await send({ kind: 'key', key: 'home' })
  await send({ kind: 'key', key: 'delete' })
  await expect.poll(() => valueOf('textarea')).toBe('ye 5パン')
  await send({ kind: 'edit', action: 'undo' })
  await expect.poll(() => valueOf('textarea')).toBe('Rye 5パン')
  // Needs no polling: a key's `keydown` comes before its change to the text, and the last change
  // has already been seen. The final `KeyZ` shows that undo also arrives as a key.
  expect(await page.call('() => document.title')).toBe('-KeyR.KeyY.KeyE.Space.Digit5.Home.Delete.KeyZ.')
})

/**
 * Copies once while loading, without any click, and again when the button is pressed. Only the
 * second text may reach the user.
 */
const CLIPBOARD_PAGE = `<title>Recipe</title><body style="margin: 0">
  <button style="height: 50px; width: 200px" onclick="navigator.clipboard.writeText('flour\\nwater').then(() => (document.title = 'Copied'))">Copy</button>
  <script>
    navigator.clipboard.writeText('not asked for').catch(() => undefined)
    addEventListener('paste', ({ clipboardData: { files } }) => (document.title = files[0].type + ' ' + files[0].size))
  </script>`

it("copies text from the page to the user's clipboard, and pastes images into the page", async () => {
  const copied: string[] = []
  const { page, shown, mouse } = await openPage({ copied: (text) => copied.push(text) })
  // A real server is needed because browsers offer `navigator.clipboard` only in secure contexts.
  // A loopback address counts as one, a data URL doesn't.
  const site = createServer((_request, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(CLIPBOARD_PAGE),
  )
  // With port 0, the system picks a free port, which is read back below.
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void site.close())
  await page.navigate(`http://127.0.0.1:${(site.address() as AddressInfo).port}`)
  await expect.poll(() => shown.title).toBe('Recipe')
  await expect
    .poll(async () => {
      await mouse('pressed', 20, 20)
      await mouse('released', 20, 20)
      return shown.title
    })
    .toBe('Copied')
  // Compared as a set, since repeated clicks may copy the same text several times. The text copied
  // while loading must be absent.
  expect(new Set(copied)).toEqual(new Set(['flour\nwater']))

  // Seven bytes that aren't a real picture. That suffices, as the page reads only the type and
  // size of the pasted file.
  const data = Buffer.from('picture').toString('base64')
  // The page's title may still change because of an earlier click, so paste until it shows the picture.
  await expect
    .poll(async () => {
      await sendPageInput(page, { kind: 'picture', type: 'image/png', data })
      return shown.title
    })
    .toBe('image/png 7')
})

it("asks for a site's user name and password until they are correct", async () => {
  const asked: PageQuestion[] = []
  const { page, shown } = await openPage({
    // May use `page` although it is assigned later, because the site asks only after `navigate`.
    question(question) {
      asked.push(question)
      // The question is already in the list, so the length is 1 at the first one, which gets the
      // wrong password, and 2 at the next.
      page.answer({ isAccepted: true, user: 'ada', password: asked.length > 1 ? 'right' : 'wrong' })
    },
  })
  const right = `Basic ${Buffer.from('ada:right').toString('base64')}`
  const site = createServer(({ headers }, response) =>
    headers.authorization === right
      ? response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Inside</title>')
      : response.writeHead(401, { 'www-authenticate': 'Basic realm="Staging"' }).end(),
  )
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void site.close())
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  await page.navigate(address)
  await expect.poll(() => shown.title).toBe('Inside')
  // Exactly two questions: one refused answer and one accepted. The second line of the message is
  // the realm from the server's header.
  expect(asked).toEqual(Array(2).fill({ kind: 'sign-in', message: `${address}\nStaging` }))
})

it('moves the caret to the start of the line with Control+A on a Mac, instead of selecting all', async () => {
  const { page, shown } = await openPage()
  const field = '<title>-</title><textarea autofocus oninput="document.title = value">bread</textarea>'
  await page.navigate(`data:text/html,${encodeURIComponent(field)}`)
  await expect.poll(() => shown.title).toBe('-')
  const chord = { kind: 'key', key: 'a', code: 'KeyA', keyCode: 65, isRepeat: false, modifiers: 2 } as const
  // Wait for the focus, because the next call needs the textarea as the active element.
  await expect.poll(() => page.call('() => document.activeElement.localName')).toBe('textarea')
  // Puts the caret at the end, so that each outcome differs: "rye bread" if it moves to the start,
  // "breadrye " if it stays, and "rye " if everything was selected.
  await page.call('() => document.activeElement.setSelectionRange(5, 5)')
  await sendPageInput(page, { ...chord, action: 'down' }, true)
  await sendPageInput(page, { kind: 'text', text: 'rye ' })
  await expect.poll(() => shown.title).toBe('rye bread')
})
