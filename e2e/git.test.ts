/*
 * Drives the product's window through its Git features and checks the outcome both on the screen
 * and in real repositories on disk. Each journey receives an app: its `page` and `press` act on
 * the window, while `world.projects` gives direct access to the repositories behind it. Many
 * journeys first prepare a repository state through `seed` or `prepare`, open the review, act, and
 * then ask Git itself what happened. Window and repository change at their own pace, so steps wait
 * for a visible sign or poll before the next one relies on it.
 */
import { chmodSync, existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { WindowKind } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'
import { actOnFile, fileRow, mergeWithConflict, openFullReview, openReview } from './steps/git.ts'
import { hoverAndClick, pressUntil, repeatUntil } from './steps/hoverUntil.ts'
import { addOnScreenKeyboard, keyboardOn } from './steps/onScreenKeyboard.ts'
import { installStandInAgent } from './world/standInAgent.ts'
import { scripted } from './world/world.ts'

/**
 * Both kinds are used with a mouse, as `byFinger` holds for phones and tablets. Journeys limited
 * to these may therefore hover over lines and use keyboard shortcuts.
 */
const WIDE: WindowKind[] = ['desktop', 'browser']
/**
 * Stops after the first word of the reason, so it matches both "Unprocessable Entity" and
 * "Unprocessable Content".
 */
const REFUSED = /422 \(Unprocessable/

/**
 * The exact match matters for a string, since many labels begin alike: "Commit" must not find
 * "Commit and push", nor "Sync" find "Sync ↓1 ↑1". A regular expression ignores `exact` and has to
 * be strict by itself.
 */
const button = ({ page }: App, name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * Playwright refuses to act on a locator with several matches, so the last one is taken if the
 * page holds more than one such field.
 */
const messageField = ({ page }: App) => page.getByRole('textbox', { name: 'Commit message' }).last()
/**
 * Matches any part of the line's text. If an old and a new line both contain it, the later one in
 * the page is used.
 */
const diffLine = ({ page }: App, hasText: string) => page.locator('.diff-line', { hasText }).last()

journey(
  'updates the diff while an agent edits, then commits and pushes staged files with a generated message',
  {
    on: [...WIDE, 'phone'],
    prepare: (place) =>
      installStandInAgent(place, 'gemini', { models: { one: 'One' }, says: 'Give a discount' }),
  },
  async (app) => {
    const { page, press, world } = app
    const { bakery } = world.projects
    await openReview(app)
    await press(fileRow(app, 'Changes', 'src/discounts.ts'))
    // The old value must be on the screen before the agent starts. Otherwise "2500" could come
    // from the first rendering of the diff, and the journey would pass without any update.
    await diffLine(app, '3000').waitFor()

    // Make a change that leaves the number of added and removed lines the same. The diff must still be
    // updated.
    const run = 'sed -i.old s/3000/2500/ src/discounts.ts'
    // The suffix in `-i.old` makes sed keep a copy of the original, so the edit also creates
    // `src/discounts.ts.old`. The next steps discard that copy.
    await world.addThread({ title: 'Limit', prompt: scripted('Lower the limit', { run }), trusted: true })
    await diffLine(app, '2500').waitFor()

    await actOnFile(app, 'Changes', 'src/discounts.ts.old', 'Discard changes')
    await press(button(app, 'Discard'))
    await fileRow(app, 'Changes', 'src/discounts.ts.old').waitFor({ state: 'detached' })
    await actOnFile(app, 'Changes', 'src/discounts.ts', 'Stage')
    // Wait until the file has moved to the staged ones, because that shifts the row which is pressed next.
    await fileRow(app, 'Staged', 'src/discounts.ts').waitFor()
    // This file is already staged when the journey begins. With it unstaged, `src/discounts.ts`
    // must be the one path left in the index, which the poll checks through Git.
    await actOnFile(app, 'Staged', 'src/products.ts', 'Unstage')
    await expect.poll(() => bakery.git('diff', '--cached', '--name-only')).toBe('src/discounts.ts\n')

    await button(app, 'Generate commit message').waitFor()
    if (app.windowKind === 'phone') {
      await press(button(app, 'More ways to commit'))
      await page.getByRole('menuitem', { name: 'Commit', exact: true }).waitFor()
      // Going back must close the menu and stay on this screen, because "Commit and push" is
      // pressed here next.
      await page.goBack()
      await page.getByRole('menuitem').first().waitFor({ state: 'detached' })
    }
    // Nothing has been typed into the message field, so the commit depends on the generated
    // message.
    await press(button(app, 'Commit and push'))
    // Git prints the subject, an empty line and then the changed paths. Reading `origin/main`
    // instead of the local branch covers the push too, and the absence of `src/products.ts` shows
    // that the unstaged file was left out.
    await expect
      .poll(() => bakery.git('show', '--name-only', '--format=%s', 'origin/main'))
      .toBe('Give a discount\n\nsrc/discounts.ts\n')
    await page.getByText('Pushed “Give a discount”').waitFor()
    await page.getByRole('region', { name: 'Staged' }).waitFor({ state: 'detached' })
    // The commit message may be cleared a moment after the list of files has been updated.
    await expect.poll(() => messageField(app).inputValue()).toBe('')
  },
)

journey("keeps the whole comment form visible above a phone's keyboard", { on: ['phone'] }, async (app) => {
  const { page, press } = app
  await openReview(app)
  await addOnScreenKeyboard(page)
  await press(fileRow(app, 'Changes', 'src/pages/[id].tsx'))
  const line = page.locator('.diff-line').last()
  const addComment = line.getByRole('button')
  // Repeat the taps until the form opens: the diff forgets the touched line when it is rendered again, as
  // when its syntax colours are ready.
  await repeatUntil(
    async () => {
      await line.tap({ position: { x: 150, y: 8 } })
      // A tap that finds no button gives up after two seconds and its failure is dropped, so that
      // the round ends and the line can be touched again.
      await addComment.tap({ timeout: 2000 }).catch(() => undefined)
    },
    button(app, 'Add to prompt'),
  )
  // Positions are compared once the keyboard is up, because without it the form would have room
  // enough and the check would prove nothing.
  await keyboardOn(page).waitFor()
  await expect
    .poll(async () => {
      // The message field marks the lower limit for the form. If the submit button starts at 300
      // and is 40 high, it ends at 340, and the field must start below that.
      const [submit, commit] = [button(app, 'Add to prompt'), messageField(app)]
      const { y, height } = (await submit.boundingBox())!
      return y + height < (await commit.boundingBox())!.y
    })
    .toBe(true)
})

journey(
  'keeps a review comment when the diff changes, and adds it to the composer',
  { on: WIDE },
  async (app) => {
    const { page, press, world } = app
    const { bakery } = world.projects
    await openReview(app)
    await press(fileRow(app, 'Changes', 'src/discounts.ts'))
    const limit = diffLine(app, '3000')
    await hoverAndClick(limit, limit.getByRole('button'), { position: { x: 100, y: 8 } })
    const comment = page.getByRole('textbox', { name: 'Comment on line 3' })
    await comment.fill('Why so high?')
    // The unfinished comment must survive a switch to another thread, and a reload.
    await app.openThread(world.threads.failed)
    // The form has left the page here, so text that is found later can't come from a form that was
    // merely hidden.
    await comment.waitFor({ state: 'detached' })
    await app.reload()
    await openReview(app)
    await press(fileRow(app, 'Changes', 'src/discounts.ts'))
    await expect.poll(() => comment.inputValue()).toBe('Why so high?')
    // Pressing the row of an open file folds its diff, and pressing it again unfolds it. The draft
    // must still be usable afterwards.
    await press(fileRow(app, 'Changes', 'src/discounts.ts'))
    await comment.waitFor({ state: 'hidden' })
    await press(fileRow(app, 'Changes', 'src/discounts.ts'))
    await comment.focus()

    bakery.write({ 'src/discounts.ts': `${bakery.read('src/discounts.ts')}// More to come.\n` })
    await fileRow(app, 'Changes', 'src/discounts.ts').getByText('+5').waitFor({ state: 'attached' })
    // The count in the list may change before the new diff has arrived. Waiting for the requests
    // to end makes sure that the shortcut is tried on the updated diff.
    await app.settle()
    // The keys go to whatever has the focus. The comment is submitted only if its field kept the
    // focus through the update.
    await page.keyboard.press('Control+Enter')

    const message = page.getByRole('textbox', { name: 'Message', exact: true })
    // The reference in the composer must carry the text of the commented line, not just the name
    // of the file.
    await message.locator('[data-diff-comment-line-text*="3000"]').getByText('discounts.ts').waitFor()
    await diffLine(app, 'More to come').waitFor()

    await page.locator('.quorvane-git-review-panel .diff-table-scroll-container').focus()
    for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
    // Requires one element to be both the comment field and the focused one. A field that is
    // merely visible would not receive the next key.
    await page.getByRole('textbox', { name: 'Comment on line 2' }).and(page.locator(':focus')).waitFor()
    await page.keyboard.press('Escape')

    // The full window hides the composer, so a toast must confirm that a comment was added to the message.
    await press(button(app, 'Open in full window'))
    await button(app, 'Close review').waitFor()
    // The narrow panel's copy of the list may still be in the page behind the full window, so
    // hidden rows are filtered out.
    await press(fileRow(app, 'Changes', 'src/discounts.ts').filter({ visible: true }))
    const line = diffLine(app, 'More to come').filter({ visible: true })
    await hoverAndClick(line, line.getByRole('button'), { position: { x: 100, y: 8 } })
    await page
      .getByRole('textbox', { name: /^Comment on line/ })
      .and(page.locator(':focus'))
      .waitFor()
    // Types through the keyboard rather than filling the field, which works because the step above
    // waited for the focus.
    await page.keyboard.type('What?')
    await page.keyboard.press('Control+Enter')
    await page.getByText('Added to the message').waitFor()
  },
)

journey(
  'shows an error, not "Everything is committed", for a damaged repository',
  { on: WIDE, expectedErrors: [REFUSED] },
  async (app) => {
    const { page, press, world } = app
    const { tides } = world.projects
    await openReview(app, world.threads.failed)
    await page.getByText('Everything is committed.').waitFor()
    // Git can't read this text as an index, so it can't tell what has changed. The new note is a
    // real change that must show up once the index is repaired.
    tides.write({ '.git/index': 'damaged by a power failure', 'notes.md': 'Ebb\n' })
    await press(button(app, 'Refresh'))
    const damage = page.getByText('git read-tree HEAD')
    await damage.waitFor()
    // The earlier message was true before the damage. It must go, or the window would show the
    // error and still claim that all is well.
    await page.getByText('Everything is committed.').waitFor({ state: 'detached' })

    // Without an index file, `git reset` builds a new one from the last commit and leaves the
    // working files alone, so `notes.md` remains as a change.
    rmSync(join(tides.path, '.git/index'))
    tides.git('reset')
    // The error may disappear before "Try again" is pressed, because the window also refreshes by itself.
    const isGone = damage.waitFor({ state: 'detached' })
    // If the error goes first, its button goes too and the press alone would wait in vain. If the
    // press wins, the next line still waits for the error to go.
    await Promise.race([press(button(app, 'Try again')), isGone])
    await isGone
    await fileRow(app, 'Changes', 'notes.md').waitFor()
  },
)

journey(
  'keeps the commit message and the changes if a hook fails or a push is rejected',
  { on: WIDE, expectedErrors: [REFUSED] },
  async (app) => {
    const { page, press, world } = app
    const { tides } = world.projects
    const hook = join(tides.path, '.git/hooks/pre-commit')
    tides.write({
      '.git/hooks/pre-commit': '#!/bin/sh\necho "notes.md: line too long"\nexit 1\n',
      'notes.md': 'Ebb\n',
    })
    // Git skips a hook that isn't executable, so without this the commit would succeed and no
    // error would appear.
    chmodSync(hook, 0o755)
    await openReview(app, world.threads.failed)
    await messageField(app).fill('Take notes')
    await page.keyboard.press('Control+Enter')
    await page.getByText('notes.md: line too long').waitFor()
    // The failed commit must leave the text in place, so that the user can correct the file and
    // try again without retyping it.
    expect(await messageField(app).inputValue()).toBe('Take notes')

    rmSync(hook)
    // The note now has two lines instead of one, so the row's count tells which version the window
    // knows: "+1" is the old one, "+2" the new one.
    tides.write({ 'notes.md': 'Ebb,\nflood\n' })
    // The host refuses to commit a version that the window has not shown yet.
    await fileRow(app, 'Changes', 'notes.md').getByText('+2').waitFor()
    await press(button(app, 'Commit and push'))
    await page.getByText('The push was rejected').waitFor()
    // The commit itself succeeded and only the push failed. The local branch is now one commit
    // ahead and one behind, which the label of the sync button shows.
    await page.getByText('Everything is committed.').waitFor()
    await press(button(app, 'Sync ↓1 ↑1'))
    // The plain label matches only when no commits are left to fetch or push.
    await button(app, 'Sync').waitFor()
    // Git lists the names in order, so the pattern finds the two files on neighbouring lines. The
    // remote branch must contain both after the sync.
    expect(tides.git('ls-tree', '--name-only', 'origin/main')).toMatch(/harbours.csv\nnotes.md/)
    expect(tides.git('show', 'origin/main:notes.md')).toBe('Ebb,\nflood\n')
  },
)

journey(
  'keeps the list of changes and the commit message while the host is away',
  { on: ['browser'], loadsLate: false, expectedErrors: [/ERR_|WebSocket/] },
  async (app) => {
    const { page, press, world } = app
    await openReview(app)
    await messageField(app).fill('Raise the price of rye')
    // The steps in this callback run while the host is away. Staging and committing must each fail
    // with a toast and leave the list as it was.
    await app.restartHost(async () => {
      await actOnFile(app, 'Changes', 'src/cart.ts', 'Stage')
      const failure = page.locator('[data-slot=toast]')
      await press(failure.getByRole('button', { name: 'Close' }))
      // The first toast must be gone, or the wait after the next press would find it and pass
      // without a second failure.
      await failure.waitFor({ state: 'detached' })
      await fileRow(app, 'Changes', 'src/cart.ts').waitFor()
      await press(button(app, 'Commit and push'))
      await failure.waitFor()
    })
    // A file written after the restart appears only if the window has connected again and receives
    // updates.
    world.projects.bakery.write({ 'back.md': 'Again\n' })
    await fileRow(app, 'Changes', 'back.md').waitFor()
    expect(await messageField(app).inputValue()).toBe('Raise the price of rye')
  },
)

// The window is open when the repository disappears, so the host refuses the window's current requests.
const GONE = /status of (404|422).*api\/(git|operations)/

journey(
  'turns a folder into a repository, adds a remote and pushes',
  { expectedErrors: [GONE] },
  async (app) => {
    const { page, press, world } = app
    const { bakery } = world.projects
    // Derives a path beside the old remote, such as `…/new.git` from `…/bakery.git`. The output of
    // Git ends in a line break, which would otherwise become part of the path.
    const remote = bakery.git('remote', 'get-url', 'origin').trim().replace('bakery.git', 'new.git')
    bakery.git('init', '--bare', remote)
    // Remove the folder by a rename, since the window's first fetch may still be writing to it.
    renameSync(join(bakery.path, '.git'), `${bakery.path}-history`)
    await openReview(app)
    await press(button(app, 'Create repository'))
    await messageField(app).fill('Begin again')
    await press(button(app, 'Commit'))
    await press(button(app, 'Add remote'))
    const address = page.getByRole('textbox', { name: 'Address' })
    // No repository has been created at this misspelt address, so the window must offer "Add
    // anyway" instead of accepting it silently. The journey then corrects the address.
    await address.fill(remote.replace('new.git', 'mew.git'))
    await page.keyboard.press('Enter')
    await button(app, 'Add anyway').waitFor()
    await address.fill(remote)
    await page.keyboard.press('Enter')
    await press(button(app, 'Push'))
    await button(app, 'Sync').waitFor()
    // The old history was moved away with the `.git` folder, so the new remote holds just the one
    // commit.
    expect(bakery.git('log', '--format=%s', 'origin/main')).toBe('Begin again\n')
  },
)

journey(
  "asks before it runs a program that a repository's own Git settings define",
  {
    on: [...WIDE, 'phone'],
    seed: ({ projects: { bakery } }) => {
      bakery.write({ '.gitattributes': '*.txt filter=loud\n', 'menu.txt': 'rye\n' })
      // Git runs a clean filter on a file's content when the file is staged. This one turns "rye"
      // into "RYE" in the index and leaves the file on disk as it is, so its effect can be seen.
      bakery.git('config', 'filter.loud.clean', 'tr a-z A-Z')
    },
    expectedErrors: [/409/],
  },
  async (app) => {
    const { page, press, world } = app
    const { git } = world.projects.bakery
    await openReview(app)
    await page.getByText('blocked until you allow them').waitFor()
    await actOnFile(app, 'Changes', 'menu.txt', 'Stage')
    await page.getByRole('alertdialog').getByText('tr a-z A-Z').waitFor()
    // While the question is open, nothing may have been staged, as staging is what would run the
    // program.
    expect(git('diff', '--cached', '--name-only')).not.toContain('menu.txt')
    await press(page.getByRole('button', { name: 'Allow' }))
    // The capital letters can only come from the filter, so this shows that the program ran after
    // it was allowed.
    await expect.poll(() => git('diff', '--cached', '--', 'menu.txt')).toContain('+RYE')
    await expect.poll(() => page.getByText('blocked until you allow them').count()).toBe(0)
  },
)

journey('switches the branch and pulls', { on: WIDE }, async (app) => {
  const { page, press, world } = app
  const { tides } = world.projects
  // The new branch starts at the current commit, so switching back to `main` changes the branch
  // but no files.
  tides.git('switch', '--create', 'neap')
  await openReview(app, world.threads.failed)
  await press(button(app, 'Switch branch: neap'))
  await press(page.getByRole('dialog').getByText('main', { exact: true }).first())
  // An uncommitted file that the pulled commit doesn't touch must not stand in the way of the
  // pull.
  tides.write({ 'notes.md': 'Ask for the harbours in the north.\n' })
  await press(button(app, 'More ways to commit'))
  await press(page.getByRole('menuitem', { name: 'Pull (1)' }))
  await expect.poll(() => tides.read('harbours.csv')).toContain('Old Ferry')
})

journey(
  'stashes and restores changes around a pull, and can undo only the files with conflicts',
  {
    on: [...WIDE, 'phone'],
    // Sets up three kinds of local changes: a staged edit, an unstaged edit that collides with the
    // commit to be pulled, and an untracked file. Each has to be treated differently when the
    // stash is restored.
    seed({ projects: { tides } }) {
      tides.write({ 'tides/predict.py': `# Mine\n${tides.read('tides/predict.py')}` })
      tides.git('add', 'tides/predict.py')
      tides.write({ 'harbours.csv': 'name\nSouth Quay\n', 'passwords.txt': 'secret' })
    },
    expectedErrors: [/status of (409|422)/],
  },
  async (app) => {
    const { page, press, world } = app
    const { tides } = world.projects
    await openReview(app, world.threads.failed)
    await press(button(app, 'More ways to commit'))
    await press(page.getByRole('menuitem', { name: 'Pull (1)' }))
    // The plain pull is refused because of the local edits, and the window then offers to put them
    // aside first.
    await press(button(app, 'Stash and pull'))
    await fileRow(app, 'Conflicts', 'harbours.csv').waitFor()
    await press(button(app, 'Undo'))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Undo' }))
    await page.getByText('Run git stash apply').waitFor()
    // The first column stands for the index, so "M" followed by a space means that the edit is
    // still staged. `harbours.csv` is missing from the output because it is back at the pulled
    // version.
    expect(tides.git('status', '--porcelain')).toBe('M  tides/predict.py\n?? passwords.txt\n')
    // The undone edit isn't lost: the stash still holds it, and holds nothing but the file that
    // had the conflict.
    expect(tides.git('stash', 'show', '--name-only')).toBe('harbours.csv\n')
  },
)

journey(
  'a worktree pulls new commits from its source branch, and is merged into it',
  { on: WIDE },
  async (app) => {
    const { page, press, world } = app
    const { bakery } = world.projects
    bakery.commit('Give discounts', {
      'docs/hours.md': `${bakery.read('docs/hours.md')}\nClosed in August.\n`,
    })
    // The source branch adds a line at the end of the file and the worktree adds one at the start,
    // uncommitted. The places are far enough apart to be merged without a conflict.
    world.worktree.write({
      'docs/hours.md': `Cards are sold here.\n\n${world.worktree.read('docs/hours.md')}`,
    })
    await openReview(app, world.threads.inWorktree)
    await press(button(app, 'More ways to commit'))
    await press(page.getByRole('menuitem', { name: 'Pull from main (1)' }))
    await press(button(app, 'Stash and pull'))
    // `[^]*` also spans line breaks. The file must start with the worktree's line and contain the
    // source branch's line further down.
    await expect.poll(() => world.worktree.read('docs/hours.md')).toMatch(/^Cards[^]*August/)

    await messageField(app).fill('Explain gift cards')
    await press(button(app, 'Commit and push'))
    await press(button(app, 'More ways to merge'))
    await press(page.getByRole('menuitem', { name: /^Merge, then delete/ }))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Delete worktree' }))
    await expect.poll(() => existsSync(world.worktree.path)).toBe(false)
    // Read from the main project's folder after the worktree's folder is gone, so the merge must
    // have been completed before the deletion.
    expect(bakery.read('docs/gift-cards.md')).toContain('three years')
  },
)

journey(
  'after a merge with conflicts, a worktree without a remote can pull from its source branch',
  {
    on: WIDE,
    seed({ projects: { bakery }, worktree }) {
      // Without a remote, the sync menu has nothing but the source branch to pull from.
      bakery.git('remote', 'remove', 'origin')
      // Both sides replace the whole content of the same file, which Git can't merge by itself.
      bakery.commit('Close early', { 'docs/hours.md': '8 to 4\n' })
      worktree.commit('Close late', { 'docs/hours.md': '8 to 8\n' })
    },
  },
  async (app) => {
    await openReview(app, app.world.threads.inWorktree)
    await app.press(button(app, 'Merge into main'))
    await app.page.getByText(/^The merge has conflicts/).waitFor()
    await app.press(button(app, 'More ways to sync'))
    await app.press(app.page.getByRole('menuitem', { name: 'Pull from main (1)' }))
    // This button shows that the pull has started a merge in the worktree, where the conflict can
    // now be resolved.
    await button(app, 'Abort merge').waitFor()
  },
)

journey(
  'a conflict is resolved in the editor',
  { on: [...WIDE, 'phone'], seed: mergeWithConflict, expectedErrors: [/status of 409/] },
  async (app) => {
    const { page, press, world } = app
    const { bakery } = world.projects
    await openReview(app)
    // The merge still has a conflict, so this commit must be refused with an explanation.
    await press(button(app, 'Commit and push'))
    await page.getByText('Resolve them, then commit.').waitFor()
    await actOnFile(app, 'Conflicts', 'src/products.ts', 'Open in editor')
    // Keep our side of the conflict. The merge then changes no file, but still needs a commit.
    await press(page.getByText('Accept current'))
    if (app.windowKind === 'phone') await press(button(app, 'Save'))
    else await page.keyboard.press('Control+s')
    // Saving takes a moment, so the file on disk is polled until the conflict markers are gone.
    await expect.poll(() => bakery.read('src/products.ts')).not.toContain('<<<<<<<')
    if (app.windowKind === 'phone') {
      await press(page.getByRole('button', { name: 'Back to the files' }))
      await press(page.getByRole('button', { name: 'Close editor' }))
    }
    // On the desktop, saving the file has also staged it. In a browser, it is only staged by the commit.
    if (app.windowKind === 'desktop') await page.getByText('Commit to finish the merge.').waitFor()
    await button(app, 'Abort merge').waitFor()
    // A commit is refused until the window has noticed that the file was written.
    await pressUntil(app, button(app, 'Commit and push'), page.getByText('Everything is committed.'))
    // The subject is the one Git gives to a merge by default. Finding it on the remote branch
    // shows that a merge commit without changed files was made and pushed.
    await expect
      .poll(() => bakery.git('log', '-1', '--format=%s', 'origin/main'))
      .toBe("Merge branch 'spring'\n")
  },
)

journey(
  'an agent can resolve a merge conflict, or the user aborts the merge',
  {
    on: [...WIDE, 'phone'],
    // Install another agent, because the practice agent can't resolve the conflict.
    prepare: (place) =>
      installStandInAgent(place, 'gemini', { models: { one: 'One' }, says: 'Both prices are in.' }),
    async seed(world) {
      mergeWithConflict(world)
      await world.client.call('refreshAgentStatuses', { wslDistros: [] })
    },
  },
  async (app) => {
    const { page, press, world } = app
    await openReview(app)
    // Counts the threads in the host's snapshot, so a thread that the window doesn't show would be
    // noticed too.
    const count = async () => (await world.client.get<{ threads: unknown[] }>('/api/snapshot')).threads.length
    const before = await count()
    // Two quick presses must start a single thread, which the comparison with `before + 1` checks
    // below.
    await button(app, 'Resolve with Gemini').dblclick()
    await page
      .getByText(/remove all conflict markers/)
      .first()
      .waitFor()
    await page.getByText('Both prices are in.').first().waitFor()
    expect(await count()).toBe(before + 1)
    // On a phone the new thread has replaced the review on the screen. The lookahead skips buttons
    // whose name goes on with " of".
    if (app.windowKind === 'phone') await press(page.getByRole('button', { name: /^Review changes(?! of)/ }))
    await press(button(app, 'Abort merge'))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Abort merge' }))
    await page.getByText('Everything is committed.').waitFor()
    // An empty status means that the abort left no conflict, staged change or stray file behind.
    expect(world.projects.bakery.git('status', '--short')).toBe('')
  },
)

journey(
  'shows all kinds of files in the full review, and searches all of them',
  { on: WIDE },
  async (app) => {
    const { page, press, world } = app
    const { bakery } = world.projects
    // Numbers the lines from 0: `lines(2, 'salt')` gives "salt 0" and "salt 1", each with a line
    // break.
    const lines = (count: number, text: string) =>
      Array.from({ length: count }, (_, line) => `${text} ${line}\n`).join('')
    // As a Git path pattern, `[id]` also matches the single letter "i", so the first path could
    // select the second file as well. The names also contain spaces and non-ASCII letters, and the
    // first file has Windows line ends.
    bakery.commit('More files', {
      'app/[id]/größe 価格.txt': 'rye\r\nwheat\r\n',
      'app/i/größe 価格.txt': 'oat\n',
    })
    bakery.git('mv', 'docs/hours.md', 'docs/opening hours.md')
    // The zero byte makes Git treat the file as binary.
    writeFileSync(join(bakery.path, 'b.png'), Buffer.from([137, 0, 1]))
    bakery.write({
      'app/[id]/größe 価格.txt': 'rye\r\nspelt\r\n',
      'app/i/größe 価格.txt': 'barley\n',
      'c-large.txt': `${lines(500, 'flour')}spelt flour\n`,
      'd-long.txt': lines(200, 'salt'),
      'e-far.txt': 'spelt and more spelt\n',
    })
    await openReview(app)
    await openFullReview(app)
    await page.keyboard.press('Shift+Tab')
    expect(await page.locator('[data-covered] :focus').count()).toBe(0)
    await page.locator('.diff-line-new-content', { hasText: 'spelt' }).waitFor()
    await page.getByText('This file is binary').waitFor()
    await page.getByText('too large to show: 501 changed lines').waitFor()

    const currentMatch = () =>
      page.evaluate(() => {
        // The browser keeps search highlights outside the elements, so the current match is read
        // from the highlight registry. Without a match, `top` becomes -1 and the result is false.
        const [range] = CSS.highlights.get('xv-find-current') ?? []
        const top = (range as Range | undefined)?.getBoundingClientRect().top ?? -1
        const section = range?.startContainer.parentElement?.closest<HTMLElement>('[data-diff-key]')
        // Gives the file's key only if the match lies within the visible height, so the polls also
        // check that the search has scrolled to it.
        return top > 0 && top < innerHeight && section?.dataset.diffKey
      })
    await page.keyboard.press('Control+f')
    await page.getByRole('textbox', { name: 'Find in diffs' }).fill('spelt')
    await page.getByText('1 of 4').waitFor()
    await expect.poll(currentMatch).toBe('u:app/[id]/größe 価格.txt')
    // The large file's diff isn't shown, so its match can't be highlighted. The search names the
    // file and line instead.
    await page.keyboard.press('Enter')
    await page.getByText('c-large.txt, line 501').waitFor()
    await page.keyboard.press('Enter')
    await expect.poll(currentMatch).toBe('u:e-far.txt')
    await press(button(app, 'Unified'))
    // This word occurs only in the old version of the first file, so the search must cover removed
    // lines as well.
    await page.getByRole('textbox', { name: 'Find in diffs' }).fill('wheat')
    await expect.poll(currentMatch).toBe('u:app/[id]/größe 価格.txt')

    await actOnFile(app, 'Changes', 'app/[id]/größe 価格.txt', 'Stage')
    await press(fileRow(app, 'Staged', 'docs/opening hours.md'))
    await page.getByText('Renamed from docs/hours.md').waitFor()
    // Staging `app/[id]` must not have taken `app/i` along, as it would if the path were used as a
    // pattern.
    await fileRow(app, 'Changes', 'app/i/größe 価格.txt').waitFor()

    // Escape closes the search first, then the file, then the review.
    const allDiffs = page.getByRole('region', { name: 'All diffs' })
    await page.getByRole('textbox', { name: 'Find in diffs' }).press('Escape')
    await page.keyboard.press('Escape')
    await allDiffs.waitFor()
    await page.keyboard.press('Escape')
    await allDiffs.waitFor({ state: 'detached' })
  },
)

journey(
  'continues a rebase that was started outside Quorvane',
  { on: [...WIDE, 'phone'], expectedErrors: [/409/] },
  async (app) => {
    const { world } = app
    const orders = world.projects['orders (old)']
    const project = 'orders (old)'
    await openReview(
      app,
      await world.addThread({ title: 'Old prices', prompt: 'files', trusted: true, project }),
    )
    await fileRow(app, 'Conflicts', 'price list.csv').waitFor()
    // The field starts with the message of the commit at which the rebase stopped, so the user
    // needn't write it again.
    await expect.poll(() => messageField(app).inputValue()).toBe('Spring prices')
    // Resolves the conflict outside the window by writing a version without conflict markers.
    orders.write({ 'price list.csv': 'bread;price\nrye;4,10\nspelt;4,80\n' })
    // A commit is refused until the window has noticed that the file was written.
    await pressUntil(app, button(app, 'Commit'), app.page.getByText('feature/spring-prices').first())
    // A rebase in progress works on a detached HEAD. The branch name with no files below it means
    // that the rebase has finished and nothing is left over.
    await expect.poll(() => orders.git('status', '--branch', '--short')).toBe('## feature/spring-prices\n')
    // Lists the commits that `main` lacks, newest first. "Close in August" stands above the commit
    // that had the conflict, so the rebase went on to the remaining commit after it.
    expect(orders.git('log', '--format=%s', 'main..')).toBe(
      'Close in August\nSpring prices\nNote the season\n',
    )
  },
)
