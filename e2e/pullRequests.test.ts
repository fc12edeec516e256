import { describe, expect } from 'vitest'
import { hasGh } from '../host/testing/forge/startForge.ts'
import { journey } from './harness/journey.ts'
import { openPullRequest, openPullRequests, openPushedWorktree, showTab } from './steps/pullRequests.ts'
import { forgeOf, installForge } from './world/forge.ts'
import { installStandInAgent } from './world/standInAgent.ts'

/**
 * Lets the later journeys pass this option in shorthand. The first journey has its own, because it
 * also needs an agent.
 */
const prepare = installForge

// Without `gh`, the whole group is skipped instead of failing.
describe.skipIf(!hasGh)('pull requests', () => {
  journey(
    'creates a pull request for a branch, and merges it',
    {
      on: ['browser', 'desktop'],
      async prepare(place) {
        // The first line becomes the title of the pull request, and the text after the empty line
        // its body.
        const says = 'Sell gift cards\n\nA card is good for **three years**.'
        installStandInAgent(place, 'gemini', { models: { one: 'One' }, says })
        await installForge(place)
      },
      seed: async ({ client, projects: { bakery } }) => {
        // Sets all uncommitted work aside, including new files, and pushes, so that the project's
        // folder is clean and level with its remote before the merge has to update it.
        bakery.git('stash', '--include-untracked')
        bakery.git('push')
        await client.call('refreshAgentStatuses', { wslDistros: [] })
      },
    },
    async (app) => {
      const { page, press, world } = app
      const { bakery } = forgeOf(world)
      await openPushedWorktree(app)
      await press(page.getByRole('button', { name: 'Create pull request', exact: true }))
      await page.getByText('#1205 Sell gift cards').waitFor()
      // This is the forge's own record, not a copy. The checks of its state, reviewers and labels
      // below read it again after each action.
      const created = bakery.pullRequests.at(-1)!
      expect(created.body).toBe('A card is good for **three years**.')
      // A merge can't be undone, so Enter must neither start nor confirm it.
      await page.getByRole('button', { name: 'Squash and merge', exact: true }).press('Enter')
      const confirmation = page.getByRole('alertdialog', { name: 'Merge this pull request?' })
      await confirmation.waitFor()
      // The second Enter must close the question without merging, so the state is read only after
      // the question is gone.
      await page.keyboard.press('Enter')
      await confirmation.waitFor({ state: 'detached' })
      expect(created.state).toBe('OPEN')

      // One success and one failure give the `1 of 2 passed` that the page shows next.
      bakery.run('gift-cards', 'Tests', { unit: 'success', browser: 'failure' })
      await press(page.getByRole('button', { name: 'Open the review' }))
      // Accepts either form in which the checks may appear. `first` is needed because both can
      // match at once, and waiting for two elements is an error.
      await page.getByRole('region', { name: 'Checks' }).or(page.getByText('1 of 2 passed')).first().waitFor()

      await press(page.getByRole('button', { name: 'Request a review' }))
      await press(page.getByRole('button', { name: /^grace/ }))
      await expect.poll(() => created.requested).toEqual(['grace'])
      await press(page.getByRole('button', { name: 'Edit labels' }))
      await press(page.getByRole('checkbox', { name: 'shop' }))
      await page.keyboard.press('Escape')
      await expect.poll(() => created.labels).toEqual(['shop'])

      const comment = page.getByRole('textbox', { name: 'New comment' })
      await comment.and(page.locator(':enabled')).fill('Ready for the weekend.')
      await comment.press('Control+Enter')
      await page.getByRole('article').getByText('Ready for the weekend.').waitFor()

      // The failed test passes now, without a change of the code.
      Object.assign(bakery.runs.at(-1)!.jobs[1]!, { conclusion: 'success' })
      await press(page.getByRole('button', { name: 'More actions' }))
      await press(page.getByRole('menuitem', { name: 'Refresh' }))
      await page.getByText('2 of 2 passed').waitFor()
      // Goes from the button through the menu to the dialog. It is called twice: the first time,
      // the uncommitted file leads to a question, and the second time the merge goes through.
      const merge = async () => {
        await press(page.getByRole('button', { name: 'Merge', exact: true }))
        await press(page.getByRole('menuitem', { name: 'Squash and merge' }))
        await press(page.getByRole('dialog').getByRole('button', { name: 'Merge', exact: true }))
      }
      // An agent has made another change, and left the commit to the user.
      world.worktree.write({ 'src/mail.test.ts': '// Cards can be sent by mail.\n' })
      await merge()
      const question = page.getByRole('alertdialog', { name: 'Merge without your last changes?' })
      await press(question.getByRole('button', { name: 'Cancel' }))
      await question.waitFor({ state: 'detached' })
      // Cancelling must leave the pull request open, or the second merge would prove nothing.
      expect(created.state).toBe('OPEN')
      // Deletes the new, untracked test file. With nothing uncommitted left, the next merge must
      // not ask again.
      world.worktree.git('clean', '--quiet', '--force', '-d')
      await merge()
      await expect.poll(() => created.state).toBe('MERGED')
      // The name joins the title and the repository, so this waits for the entry in the list and
      // not for other mentions of the title.
      await page.getByRole('button', { name: /Sell gift cards.*team\/bakery/ }).waitFor({ state: 'detached' })
      // Merging must also update the local copy of the base branch, and mark the thread as done.
      await expect
        .poll(() => world.projects.bakery.git('log', '-1', '--format=%s'))
        .toContain('Sell gift cards (#1205)')
      await expect.poll(async () => (await world.readThread(world.threads.inWorktree)).done).toBe(true)
    },
  )

  journey(
    "doesn't merge a pull request with new commits that the user hasn't seen",
    { on: ['browser', 'phone'], prepare, expectedErrors: [/422/] },
    async (app) => {
      const { page, press, world } = app
      const { bakery } = forgeOf(world)
      await openPullRequest(app, 'Load one font less')
      await page.getByText('There are no comments yet.').waitFor()
      // Wait until merging is possible, so that the page has fully loaded the commit that is about
      // to become outdated.
      await page.getByRole('button', { name: 'Merge', exact: true, disabled: false }).waitFor()
      // Stop the automatic refresh, so that the user doesn't see the next commit before merging.
      await page.route('**/api/git/call', (route) =>
        route.request().postData()?.includes('ghPollPullRequests') ? undefined : route.fallback(),
      )
      // The polls held back above stay unanswered instead of failing. Let earlier requests come to
      // an end before the commit, since one of them could still reveal it.
      await app.settle()
      bakery.commit('fewer-fonts', 'Load no font at all', { 'public/fonts.css': '' })
      const merge = async () => {
        await press(page.getByRole('button', { name: 'Merge', exact: true, disabled: false }))
        // On a phone, the button leads straight to the dialog, without a menu for the kind of
        // merge.
        if (app.windowKind !== 'phone') await press(page.getByRole('menuitem', { name: 'Squash and merge' }))
        await press(page.getByRole('dialog').getByRole('button', { name: 'Merge', exact: true }))
      }
      await merge()
      await page.getByText('The pull request has new commits. Reload it before you merge.').waitFor()
      expect(bakery.pullRequests[1]!.state).toBe('OPEN')
      // The new commit empties the font file, so `+0` shows that the page has loaded it. Merging
      // earlier could be refused again for the same reason.
      await page.getByText('+0', { exact: true }).filter({ visible: true }).first().waitFor()
      await merge()
      await expect.poll(() => bakery.pullRequests[1]!.state).toBe('MERGED')
    },
  )

  journey(
    'keeps a half-written comment and description over a reload, and posts the comment only once',
    { prepare },
    async (app) => {
      const { page, press, world } = app
      const { bakery, failWhen } = forgeOf(world)
      await openPullRequest(app)
      await page.getByRole('textbox', { name: 'New comment' }).fill('An hour from now is fine.')
      await press(page.getByRole('button', { name: 'Edit description' }))
      const description = page.getByRole('textbox', { name: 'Description' })
      await description.fill('Orders now carry')
      // Changing tabs removes the form from the page, so the text must already be kept somewhere
      // else when the reload comes.
      await showTab(app, 'Changes')
      await description.waitFor({ state: 'detached' })
      await app.reload()
      await openPullRequest(app)
      await expect.poll(() => description.inputValue()).toBe('Orders now carry')
      // Matches only an enabled box, so the text is read and sent once the page is ready for it.
      const comment = page.getByRole('textbox', { name: 'New comment' }).and(page.locator(':enabled'))
      await expect.poll(() => comment.inputValue()).toBe('An hour from now is fine.')
      // Disturbs only the request that adds a comment. All others get undefined and pass as usual.
      failWhen(({ body }) => (body.includes('addComment(') ? 'cut' : undefined))
      await comment.press('Control+Enter')
      await page.getByRole('article').getByText('An hour from now is fine.').waitFor()
      // Trying again blindly could post the comment twice, so seeing it on the page isn't enough.
      // The forge must hold exactly one.
      expect(bakery.pullRequests[0]!.comments.filter(({ body }) => body.startsWith('An hour'))).toHaveLength(
        1,
      )
    },
  )

  journey(
    'shows the last loaded version of a pull request while the host is away',
    { on: ['browser', 'phone'], loadsLate: false, prepare, expectedErrors: [/./] },
    async (app) => {
      const { page } = app
      await openPullRequest(app)
      await showTab(app, 'Changes')
      // The changes must have arrived before the host stops, because nothing can be loaded after
      // that.
      await page.getByText('pickUpTimes').first().waitFor()
      await app.restartHost(async () => {
        // Changing tabs while the host is away shows that the summary comes from what was loaded
        // before.
        await showTab(app, 'Summary')
        await page.getByText('You see the pull request as it was last loaded.').waitFor()
        await page.getByText('Works on my phone.').waitFor()
      })
      const comment = page.getByRole('textbox', { name: 'New comment' })
      // The box is enabled again only when the page has found the host, so this marks the end of
      // the outage.
      await comment.and(page.locator(':enabled')).waitFor()
      if (app.windowKind !== 'phone') return
      // Only a phone shows the list as a page of its own. Going back must lead there even after
      // the outage.
      await page.goBack()
      await comment.waitFor({ state: 'detached' })
      await page
        .getByRole('button', { name: /^Created by you/ })
        .last()
        .waitFor()
    },
  )

  journey(
    'explains how to sign in to GitHub, and loads pull requests again afterwards',
    { on: ['browser', 'phone'], prepare, expectedErrors: [/422/] },
    async (app) => {
      const { page, press, world } = app
      const forge = forgeOf(world)
      await openPullRequests(app)
      // Sign out only after the list has loaded. The refresh then fails, but the old entries must
      // stay so that one can be opened below.
      forge.signOut()
      await press(page.getByRole('button', { name: 'Refresh' }))
      await page
        .getByRole('alert')
        .getByText(/Run gh auth login/)
        .waitFor()
      await press(page.getByText('Load one font less'))
      const again = page.getByRole('button', { name: 'Try again' })
      await again.waitFor()
      forge.signIn()
      await press(again)
      await page.getByRole('heading', { name: 'Conversation' }).waitFor()
      // On a phone, the pull request covers the list and its `Refresh` button, so leave it first.
      if (app.windowKind === 'phone') await page.goBack()
      const refresh = page.getByRole('button', { name: 'Refresh' })
      // While a phone slides a page away, the page below it exists twice.
      await expect.poll(() => refresh.count()).toBe(1)
      await press(refresh)
      // The error of the first attempt must disappear, including its toast.
      await expect.poll(() => page.getByRole('alert').count()).toBe(0)
    },
  )
})
