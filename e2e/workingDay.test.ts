/*
 * Takes one thread through a whole working day in a single app: add a project, start in a
 * worktree, answer, steer and queue messages, then use the terminal, review, commit, merge and
 * finally find the thread by search. The steps share the `day` object and can't be reordered,
 * because later ones look for what earlier ones left behind. The terminal reads a file that the
 * setup script wrote, and the search looks for the agent's answer to the steering message.
 * Branches on the kind of window follow the different routes to the same result.
 */
import { SCROLLER } from './harness/conversationView.ts'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { watchTerminalScreen } from './harness/openTerminal.ts'
import type { App } from './harness/withApp.ts'
import { editorText } from './steps/files.ts'
import { actOnFile, fileRow } from './steps/git.ts'
import { hoverAndClick } from './steps/hoverUntil.ts'
import { picker } from './steps/picker.ts'
import { installFolderDialog } from './steps/projects.ts'
import { projectPath } from './world/repositories.ts'
import { scripted } from './world/world.ts'

/**
 * The title doubles as the first message. `askBeside` uses it to tell the panes apart, and the
 * last step to see that the thread has left the view.
 */
const TASK = { title: 'edit README.md' }

journey(
  'a new user gets from the first start to a merged change, and finds the thread again',
  {
    on: ['desktop', 'browser', 'tablet', 'phone'],
    alwaysEverywhere: true,
    fresh: true,
    prepare: (place) => installFolderDialog(place, projectPath(place, 'bakery')),
    // Requests fail while the host is down.
    expectedErrors: [/ERR_|WebSocket connection/],
  },
  async (app) => {
    const day = { ...app, ...wordsOf(app), terminal: await watchTerminalScreen(app) }
    await addRepository(day)
    await startInWorktree(day)
    await answerSteerAndQueue(day)
    if (!day.isPhone) await askBeside(day)
    await lookInTerminal(day)
    await reviewAndShip(day)
    if (app.windowKind !== 'desktop') await loseHostInMidTurn(day)
    await markDoneAndFindAgain(day)
  },
)

type Day = App & ReturnType<typeof wordsOf> & { terminal: Awaited<ReturnType<typeof watchTerminalScreen>> }

function wordsOf({ page, press, windowKind }: App) {
  // Returns a locator, which is looked up anew at each use, so it can be made before the button
  // exists. Hidden buttons are skipped, and of several matches the last one on the page is taken.
  const button = (name: string | RegExp) =>
    page.getByRole('button', { name, exact: true }).filter({ visible: true }).last()
  const isPhone = windowKind === 'phone'
  return {
    isPhone,
    button,
    // Text that is already in the conversation satisfies this at once, so a step has to wait for
    // words that no earlier message contains.
    said: (text: string | RegExp) => page.locator(SCROLLER).getByText(text).last().waitFor(),
    // This resolves immediately when there is no Stop button, also before a turn has begun.
    // Callers therefore wait for something that the agent says first.
    turnEnded: () => button('Stop').waitFor({ state: 'detached' }),
    // Matches "Back" and "Back: …" but not "Back to the files", which belongs to the editor.
    // Buttons inside inert or covered parts are left out, since views underneath can have a back
    // button too.
    goBack: () =>
      press(
        page
          .getByRole('button', { name: /^Back(:|$)/ })
          .and(page.locator(':not([inert] *, [data-covered] *)')),
      ),
    /** Opens a tool from the thread's menu, which is a sheet on a phone. */
    async pressTool(name: string, onPhone: string) {
      // On a phone only `onPhone` counts, elsewhere only `name`.
      await press(button(isPhone ? 'Thread actions' : 'Thread tools'))
      await press(isPhone ? button(onPhone) : page.getByRole('menuitem', { name, exact: true }))
    },
  }
}

async function addRepository({ page, press, button, windowKind, byFinger, isPhone, goBack, openDraft }: Day) {
  if (isPhone) {
    for (const name of ['More', 'Projects', 'Add a project', 'Existing folder', /Choose a folder/])
      await press(button(name))
  } else {
    await press(button(windowKind === 'desktop' ? 'Add a project' : 'Add project'))
    await press(page.getByRole(byFinger ? 'button' : 'menuitem', { name: /^Add folder/ }))
  }
  // The desktop window shows no folder list of its own here: `prepare` has set up the folder
  // dialog with the path of bakery. What remains is to close the dialog about agents once it lists
  // the practice agent.
  if (windowKind === 'desktop') {
    await page.getByRole('dialog', { name: 'Your agents' }).getByText('Practice agent').waitFor()
    await page.keyboard.press('Escape')
    return
  }
  for (const folder of ['code', 'bakery'])
    await press(page.getByRole('dialog').getByText(folder, { exact: true }))
  // Seeing package.json proves that the list shows the contents of bakery, so the next press can't
  // choose its parent folder.
  await page.getByRole('dialog').getByText('package.json').waitFor()
  await press(button('Use this folder'))
  if (!isPhone) return
  await press(button('Add'))
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await goBack()
  await openDraft('bakery')
}

async function startInWorktree({ page, press, send, world, button, said, turnEnded }: Day) {
  await picker(page, 'Switch project').getByText('bakery').waitFor()
  // The project was already added through the window. This call supplies the id that the update
  // below needs.
  const { id: projectId } = await world.addProject(world.projects.bakery.path)
  // The script leaves a file in the new worktree, which `lookInTerminal` prints to prove that the
  // script ran there. It has to be set before the first message is sent.
  const scripts = { actions: [], setupScript: 'echo flour > .env' }
  await world.client.post('/api/projects/command', { kind: 'update', projectId, patch: { scripts } })
  // Wait until this button opens a menu. Before the window knows that the folder has changes, the button only
  // switches between two values, and has `aria-pressed`.
  await press(picker(page, 'Where the thread works').and(page.locator(':not([aria-pressed])')))
  await press(page.getByText('New worktree', { exact: true }))
  // Send only when the button shows the new choice, or the thread could start outside a worktree.
  await button('Where the thread works: New worktree').waitFor()
  await send(TASK.title)
  await press(button('Allow'))
  await said(/^Done\./)
  await turnEnded()
}

async function answerSteerAndQueue(day: Day) {
  const { page, press, send, button, said, turnEnded } = day
  await send('question')
  await press(page.getByRole('option', { name: /PostgreSQL/ }))
  await press(button('Submit'))
  await said('Database: PostgreSQL')
  await turnEnded()

  // A turn of 600 seconds stays open for all that follows, so the next message reaches an agent
  // that is still working.
  await send('slow 600')
  await said(/^This takes 600 seconds/)
  await send('Less salt')
  await said(/I heard you: “Less salt”/)
  // Control+Enter puts this message into the queue, whereas "Less salt" above went straight to the
  // running turn.
  await (await day.enterComposer()).fill(scripted('Then the oats', { say: 'Oats are ready.' }))
  await page.keyboard.press('Control+Enter')
  await page.getByRole('region', { name: 'Queue' }).waitFor()
  // Stopping the long turn leaves the queue paused, so it takes a second press before the agent
  // gets the message about the oats.
  await press(button('Stop'))
  await press(button('Resume the queue'))
  await said(/^Oats are ready\.$/)
  await turnEnded()
}

async function askBeside({ page, press, said }: Day) {
  await page.keyboard.press('Control+Alt+N')
  // The new pane is the one without the title of the first thread.
  const beside = page.locator('[data-pane-id]').filter({ hasNotText: TASK.title })
  // `insertText` types into whatever has the focus, so wait until that is the new message box.
  await beside.getByRole('textbox', { name: 'Message', exact: true }).and(page.locator(':focus')).waitFor()
  await page.keyboard.insertText(scripted('Meanwhile', { say: 'Side by side.' }))
  await press(beside.getByRole('button', { name: 'Send', exact: true }))
  await said(/^Side by side\.$/)
  // The older answer must still be on the page, which shows that the first thread stayed open
  // beside the second.
  await said(/^Oats are ready\.$/)
  await press(beside.getByRole('button', { name: 'Close thread' }))
  await beside.waitFor({ state: 'detached' })
}

async function lookInTerminal({ terminal, pressTool, isPhone, goBack }: Day) {
  await pressTool('Terminal', 'Worktree terminal')
  await expect.poll(terminal.screen).toMatch(/worktrees/)
  await terminal.run('cat .env')
  await expect.poll(terminal.screen).toMatch(/^flour$/m)
  if (isPhone) await goBack()
}

async function reviewAndShip(day: Day) {
  const { page, press, world, button, isPhone, goBack } = day
  const { bakery } = world.projects
  // The lookahead rejects names that go on with "of", such as "Review changes of …".
  await press(button(/^Review changes(?! of)/))
  await press(fileRow(day, 'Changes', 'README.md'))
  const line = page.locator('.diff-line', { hasText: 'A line from' }).last()
  const [addComment, position] = [line.getByRole('button'), { x: 150, y: 8 }]
  const comment = page.getByRole('textbox', { name: 'Comment on line 9' })
  /**
   * Repeat the tap until it works: the diff forgets the touched line when it is rendered again, as when its
   * syntax colours are ready.
   */
  const beginsByFinger = async () => {
    await line.tap({ position })
    // A missed button gives up after two seconds and counts as a failed try, so the poll can tap
    // the line again.
    await addComment.tap({ timeout: 2000 }).catch(() => undefined)
    return comment.isVisible()
  }
  if (day.byFinger) await expect.poll(beginsByFinger).toBe(true)
  else await hoverAndClick(line, addComment, { position })
  await comment.fill('Say more')
  await page.keyboard.press('Control+Enter')

  await actOnFile(day, 'Changes', 'README.md', 'Open in editor')
  await press(editorText(day))
  await page.keyboard.press('Control+End')
  // No line break is inserted, because the cursor stands after the one that ends the file. The
  // check after the merge expects both sentences on lines of their own.
  await page.keyboard.insertText('And one of mine.')
  await press(button('Save'))
  await expect.poll(() => button('Save').isDisabled()).toBe(true)
  if (isPhone) await press(button(/^Back to the files/))
  await press(button(/^Close editor/))

  await page.getByRole('textbox', { name: 'Commit message' }).fill('Say two things')
  await press(button('Commit and push'))
  // `--remotes` lists commits that remote-tracking branches contain, so a commit without a push
  // wouldn't pass.
  await expect.poll(() => bakery.git('log', '--remotes', '--format=%s')).toContain('Say two things')
  await press(button('Merge into main'))
  await expect.poll(() => bakery.read('README.md')).toContain('practice agent.\nAnd one of mine.')
  if (isPhone) await goBack()
  if (day.windowKind === 'tablet') await press(button('Close panel'))
  await page.getByRole('textbox', { name: 'Message', exact: true }).getByText('README.md').waitFor()
}

async function loseHostInMidTurn({ page, button, send, restartHost, said, turnEnded }: Day) {
  // The wait of 600,000 ms, ten minutes, keeps the turn open until the host is killed.
  await send(scripted('Knead', { say: 'Kneading.' }, { wait: 600_000 }))
  await said(/^Kneading\.$/)
  const away = page.getByText(/^(The host can't be reached|Connecting to the host)/).or(button('Reconnect'))
  // SIGKILL can't be caught, so the host gets no chance to end the turn or to tidy up.
  await restartHost(() => away.first().waitFor(), 'SIGKILL')
  await away.first().waitFor({ state: 'detached' })
  // Wait for this text, which shows that the window is connected again, and knows that the agent has ended.
  await said('Quorvane stopped before the agent had finished.')
  await turnEnded()
  await send(scripted('Go on', { say: 'The dough has risen.' }))
  await said(/^The dough has risen\.$/)
  // What the agent said before the kill must still be in the conversation.
  await said(/^Kneading\.$/)
  await turnEnded()
}

async function markDoneAndFindAgain({ page, press, button, pressTool, isPhone, reload, said }: Day) {
  // The first argument is empty because `pressTool` ignores it on a phone.
  await (isPhone ? pressTool('', 'Mark as done') : press(button('Mark as done')))
  await page.getByRole('heading', { name: TASK.title }).waitFor({ state: 'detached' })
  // After a reload the window has lost its own state, so the search can't rely on what was open
  // before.
  await reload()
  await page.keyboard.press('Control+K')
  const palette = page.getByRole('dialog', { name: 'Search' })
  await palette.getByRole('combobox').fill('heard you')
  await press(palette.getByRole('group', { name: 'Messages' }).getByRole('option').first())
  await said(/I heard you/)
}
