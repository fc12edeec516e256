import { chmodSync, existsSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { editorText, openFromTree, openThreadTool, treeRow } from './steps/files.ts'
import { openReview } from './steps/git.ts'
import { hoverUntil } from './steps/hoverUntil.ts'
import { addOnScreenKeyboard, keyboardOn } from './steps/onScreenKeyboard.ts'

const WITH_A_REFUSAL = { on: ['desktop' as const, 'browser' as const], expectedErrors: [/409 \(Conflict\)/] }

journey('makes, renames, moves and deletes files in the tree', WITH_A_REFUSAL, async (app) => {
  const { page, press, world, openContextMenu } = app
  const exists = (file: string) => existsSync(join(world.projects.bakery.path, file))
  async function choose(row: string, action: string) {
    await openContextMenu(treeRow(app, row))
    await press(page.getByRole('menuitem', { name: action }))
  }
  async function name(text: string) {
    await page.getByRole('textbox', { name: 'Name', exact: true }).fill(text)
    await page.keyboard.press('Enter')
  }
  await app.openThread(world.threads.finished)
  await openThreadTool(app, 'Files')

  await choose('docs', 'New file')
  await name('menu.md')
  await page.getByRole('tab', { name: 'menu.md' }).waitFor()

  await choose('menu.md', 'Rename')
  await name('hours.md')
  await page.getByText(/already exists/).waitFor()
  await name('bread.md')
  await page.getByRole('tab', { name: 'bread.md' }).waitFor()

  await treeRow(app, 'bread.md').dragTo(treeRow(app, 'public'))
  await expect.poll(() => exists('public/bread.md')).toBe(true)

  await page.getByRole('searchbox', { name: 'Search files' }).fill('bread')
  // Press Enter before the search has found the file, which must then open by itself and end the search.
  await page.keyboard.press('Enter')
  await treeRow(app, 'shop.css').waitFor()
  await choose('bread.md', 'Delete')
  await press(page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }))
  await expect.poll(() => exists('public/bread.md')).toBe(false)

  world.projects.bakery.write({ 'FROM-OUTSIDE.md': 'An agent wrote this.\n' })
  await treeRow(app, 'FROM-OUTSIDE.md').waitFor()
})

journey(
  "keeps a file's line endings and permissions, and asks before it overwrites newer changes",
  WITH_A_REFUSAL,
  async (app) => {
    const { page, press, world } = app
    const { bakery } = world.projects
    bakery.write({ 'bake.sh': 'one\r\n<<<<<<< ours\r\nrye\r\n=======\r\nspelt\r\n>>>>>>> theirs\r\n' })
    chmodSync(join(bakery.path, 'bake.sh'), 0o755)
    await app.openThread(world.threads.finished)
    await openThreadTool(app, 'Files')
    await openFromTree(app, 'bake.sh')

    await press(page.getByText('Accept incoming'))
    await press(page.getByRole('button', { name: 'Save' }))
    await expect.poll(() => bakery.read('bake.sh')).toBe('one\r\nspelt\r\n')
    expect(statSync(join(bakery.path, 'bake.sh')).mode & 0o777).toBe(0o755)

    // The editor loads changes from outside as soon as the window gets the focus, and the user can undo them.
    await page.getByRole('tab', { name: 'bake.sh', exact: true }).waitFor()
    bakery.write({ 'bake.sh': 'one\r\nbarley\r\n' })
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
    await editorText(app).getByText('barley').waitFor()
    await press(editorText(app))
    await page.keyboard.press('ControlOrMeta+z')
    await editorText(app).getByText('spelt').waitFor()

    await page.keyboard.type('mine')
    await page.getByRole('tab', { name: 'bake.sh *' }).waitFor()
    bakery.write({ 'bake.sh': 'theirs\n' })
    await page.keyboard.press('ControlOrMeta+s')
    await page.getByRole('alertdialog').getByText('theirs').waitFor()
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }))
    expect(bakery.read('bake.sh')).toBe('theirs\n')

    // Closing the editor keeps its unsaved text. So opening a thread of another project must not switch the
    // panel to that project's folder, which would lose the text.
    await press(page.getByRole('button', { name: 'Close editor' }))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Close editor' }))
    await app.openThread(world.threads.failed)
    await openFromTree(app, 'bake.sh')
    await editorText(app).getByText('mine').waitFor()

    await press(page.getByRole('button', { name: 'Save' }))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Overwrite' }))
    await expect.poll(() => bakery.read('bake.sh')).toContain('mine')
  },
)

journey('makes, edits and renames a file on a phone', { on: ['phone'] }, async (app) => {
  const { page, press, world } = app
  const button = (name: string) => page.getByRole('button', { name, exact: true }).last()
  async function typeName(text: string) {
    await page.locator('[role=treeitem] input:focus').waitFor()
    await page.keyboard.type(`${text}\n`)
  }
  await openReview(app)
  await press(page.getByRole('tab', { name: 'Files' }))
  await press(button('New file or folder'))
  await press(button('New file'))
  await typeName('menu.md')

  await press(editorText(app))
  await page.keyboard.type('# Rye')
  await press(button('Show preview'))
  await page.getByRole('heading', { name: 'Rye' }).waitFor()
  await press(button('Save'))
  await expect.poll(() => world.projects.bakery.read('menu.md')).toBe('# Rye')

  await press(page.getByRole('button', { name: 'Back to the files' }))
  await app.openContextMenu(treeRow(app, 'menu.md'))
  await press(button('Rename'))
  await typeName('bread')
  await page.locator('[role=treeitem] input').waitFor({ state: 'detached' })
  await press(treeRow(app, 'bread.md'))
  await editorText(app).waitFor()
  await page.goBack()
  await editorText(app).waitFor({ state: 'detached' })
  await treeRow(app, 'bread.md').waitFor()
})

journey(
  'keeps a tapped line of a file visible above the on-screen keyboard',
  { on: ['phone'] },
  async (app) => {
    const { page, press, world } = app
    const lines = Array.from({ length: 60 }, (_, index) => `Step ${index + 1}`)
    world.projects.bakery.write({ 'steps.md': lines.join('\n') })
    await openReview(app)
    await press(page.getByRole('tab', { name: 'Files' }))
    await press(treeRow(app, 'steps.md'))
    await addOnScreenKeyboard(page)
    const low = editorText(app).getByText('Step 33', { exact: true })
    await press(low)
    await keyboardOn(page).waitFor()
    const keyboardTop = await page.evaluate(() => visualViewport!.height)
    const bottom = async () => {
      const box = await low.boundingBox()
      return box ? box.y + box.height : Infinity
    }
    await expect.poll(bottom).toBeLessThanOrEqual(keyboardTop)
  },
)

const COMPILER = fileURLToPath(new URL('../node_modules/typescript/bin/tsc', import.meta.url))

journey(
  'gets problems, completion, hover and definitions from a language server',
  {
    on: ['desktop'],
    settings: { editorLspEnabled: true },
    prepare: ({ bin }) =>
      writeFileSync(join(bin, 'tsc'), `#!/bin/sh\nexec '${process.execPath}' '${COMPILER}' "$@"`, {
        mode: 0o755,
      }),
    seed: ({ projects }) =>
      projects.bakery.write({
        'oven.ts': 'export const oven = { degrees: 230 }\n',
        'bake.ts': "import { oven } from './oven'\nconst heat: string = oven.degrees\n",
      }),
  },
  async (app) => {
    const { page, press, world } = app
    await app.openThread(world.threads.finished)
    await openThreadTool(app, 'Files')
    await openFromTree(app, 'bake.ts')
    await page.locator('.squiggly-error').first().waitFor()

    const problem = page.locator('.monaco-hover').getByText(/not assignable/)
    await hoverUntil(editorText(app).getByText('heat'), problem)

    // Changes a file that isn't open, as an agent would.
    world.projects.bakery.write({ 'oven.ts': "export const oven = { degrees: '230' }\n" })
    await page.locator('.squiggly-error').waitFor({ state: 'detached' })

    await press(editorText(app))
    await page.keyboard.press('ControlOrMeta+End')
    await page.keyboard.type('oven.')
    await page.locator('.suggest-widget').getByText('degrees').first().waitFor()
    await page.keyboard.press('Enter')
    await page.keyboard.press('F12')
    await page.getByRole('tab', { name: 'oven.ts', selected: true }).waitFor()
    await editorText(app).getByText('230').waitFor()

    // The typed text is unsaved. The desktop must ask before it closes the window, with its own dialog.
    await page.close({ runBeforeUnload: true })
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }))
  },
)

journey(
  'shows a file in front of the panel in a narrow window, and Escape closes the topmost view first',
  { viewport: { width: 960, height: 700 } },
  async (app) => {
    const { page, press, world } = app
    await app.openThread(world.threads.finished)
    await openThreadTool(app, 'Files')
    await press(treeRow(app, 'package.json'))
    const file = page.getByRole('tab', { name: 'package.json' })
    await press(file)
    await page.keyboard.press('Control+,')
    await page.getByRole('navigation', { name: 'Settings' }).waitFor()
    await page.keyboard.press('Control+w')
    await page.keyboard.press('Escape')
    await page.locator('[data-overlay-surface]').waitFor({ state: 'detached' })
    await press(page.getByRole('button', { name: /^Review changes in bakery/ }).first())
    const changes = page.locator('[data-quorvane-panel][data-overlay][data-shown]')
    await changes.waitFor()
    await page.keyboard.press('Control+K')
    const search = page.getByRole('dialog', { name: 'Search' })
    await search.getByRole('combobox').and(page.locator(':focus')).waitFor()
    for (const [top, below] of [[search, changes] as const, [changes, file] as const, [file] as const]) {
      await page.keyboard.press('Escape')
      await top.waitFor({ state: 'detached' })
      if (below) expect(await below.isVisible()).toBe(true)
    }
    // The file tree, from which the file was opened, must still be there.
    await treeRow(app, 'package.json').waitFor()
  },
)

journey('merges notes that are written in two windows at the same time', { on: ['browser'] }, async (app) => {
  const other = await app.openAnother('browser')
  const addTodo = async ({ page }: typeof other, text: string) => {
    await page.getByLabel('New todo').fill(text)
    await page.keyboard.press('Enter')
  }
  for (const window of [app, other]) {
    await window.openThread(app.world.threads.finished)
    await openThreadTool(window, 'Notes')
    await window.page.getByLabel('New todo').waitFor()
  }
  // Wait for the request that contains the new todo. Notes and todos are saved together after a pause, so on a
  // slow machine, an earlier request may contain the notes without the todo.
  const saved = app.page.waitForResponse(
    (response) =>
      response.url().endsWith('/notes') && Boolean(response.request().postData()?.includes('Order flour')),
  )
  await app.page.getByRole('textbox', { name: 'Notes' }).fill('Rye needs a day.')
  await addTodo(app, 'Order flour')
  await saved

  // The other client has not loaded these notes yet, and must not overwrite them.
  await addTodo(other, 'Clean the oven')
  await other.page.getByText('Rye needs a day.').waitFor()
  await other.page.getByText('Order flour').waitFor()

  // When the user returns to a window, it must show changes that were made in other clients.
  await expect
    .poll(async () => {
      await app.page.evaluate(() => dispatchEvent(new Event('focus')))
      return app.page.getByText('Clean the oven').count()
    })
    .toBe(1)

  // Both clients type into the same line at once.
  const notesOf = ({ page }: typeof other) => page.getByRole('textbox', { name: 'Notes' })
  const writeOn = async (window: typeof other, text: string) => {
    await notesOf(window).click()
    await window.page.keyboard.press('End')
    await window.page.keyboard.type(text, { delay: 60 })
  }
  await Promise.all([writeOn(app, ' Wheat takes an hour.'), writeOn(other, ' Spelt takes two of them.')])
  await expect
    .poll(async () => {
      await other.page.evaluate(() => dispatchEvent(new Event('focus')))
      return notesOf(other).innerText()
    })
    .toMatch(/(?=[^]*Wheat takes an hour\.)[^]*Spelt takes two of them\./)
})

journey('keeps text typed into a file over a reload', { on: ['browser'] }, async (app) => {
  const { page, press, world } = app
  await app.openThread(world.threads.finished)
  await openThreadTool(app, 'Files')
  await openFromTree(app, 'README.md')
  await press(editorText(app))
  await page.keyboard.type('Half a sentence')
  page.once('dialog', (question) => void question.accept())
  await app.reload()
  await press(page.getByRole('button', { name: 'Show', exact: true }))
  await editorText(app).getByText('Half a sentence').waitFor()
  await page.keyboard.press('Control+s')
  await expect.poll(() => world.projects.bakery.read('README.md')).toContain('Half a sentence')
})
