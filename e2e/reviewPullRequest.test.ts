/*
 * Reviews pull requests against a local forge: comments on lines, whole reviews, failed checks
 * that run again, and agents that explain or fix. Most journeys note how many reviews exist, act
 * through the page, and compare the forge's records afterwards. Some intercept the page's calls to
 * the host, either to lose an answer after the work is done or to hide a new commit. Drafts must
 * survive this, while nothing may be sent twice or approved unseen.
 */
import type { Locator } from 'playwright-core'
import { describe, expect } from 'vitest'
import { hasGh } from '../host/testing/forge/startForge.ts'
import { journey } from './harness/journey.ts'
import { pressUntil } from './steps/hoverUntil.ts'
import { commentOnLine, installForgeWithGuide, openCommentForm, shownFile } from './steps/reviews.ts'
import { openPullRequest, showTab } from './steps/pullRequests.ts'
import { forgeOf, installForge } from './world/forge.ts'

// Without `gh`, the whole group is skipped instead of failing.
describe.skipIf(!hasGh)('reviews', () => {
  journey(
    'submits a review only once, even if the answer is lost',
    { prepare: installForge, expectedErrors: [/ERR_|WebSocket connection/] },
    async (app) => {
      const { page, press, world } = app
      const [pickUp] = forgeOf(world).bakery.pullRequests
      // The pull request already has reviews of its own, so new ones are recognised by their
      // position after this count.
      const earlier = pickUp!.reviews.length
      await openPullRequest(app)
      await showTab(app, 'Changes')
      await press(shownFile(app, 'public/shop.css').getByRole('button', { name: 'Mark as viewed' }))
      await page.getByText('1 of 2 files viewed').waitFor()
      await commentOnLine(app, 'src/pickUp.ts', 4, 'Could this be a constant?')

      // An unfinished comment must be kept, too, although its form disappears with the tab.
      const halfTyped = await openCommentForm(app, 'src/pickUp.ts', 1)
      await halfTyped.fill('Why is')
      await showTab(app, 'Summary')
      await halfTyped.waitFor({ state: 'detached' })

      await app.reload()
      await openPullRequest(app)
      await showTab(app, 'Changes')
      await page.getByText('1 of 2 files viewed').waitFor()
      // A locator searches the page anew each time, so the one from before the reload also finds
      // the new form.
      await expect.poll(() => halfTyped.inputValue()).toBe('Why is')
      await press(shownFile(app, 'src/pickUp.ts').getByRole('button', { name: 'Cancel' }))
      await shownFile(app, 'src/pickUp.ts').getByText('Not sent yet').waitFor()

      // `fetch` passes the request to the host and waits for its answer, and `abort` then makes
      // the page see a network error. Aborting at once would test something else, because the
      // review would never have been sent.
      await page.route('**/api/git/call', async (route) => {
        if (!route.request().postData()?.includes('forgeSubmitPrReviewDraft')) return route.fallback()
        await route.fetch()
        return route.abort()
      })
      await press(page.getByRole('button', { name: 'Review 1', exact: true }))
      const form = page.getByRole('dialog', { name: 'Your review' })
      // Asking for changes needs a text. With an empty box, the form must say so before anything
      // is sent.
      await press(form.getByText('Something must change before the merge.'))
      await form.getByText('Write a comment first.').waitFor()
      await form.getByRole('textbox').fill('Nearly there.')
      await press(form.getByRole('button', { name: 'Send review' }))
      // The host's answer is lost, so the window first has to ask the host whether it has sent the review.
      await form.waitFor({ state: 'detached', timeout: 90_000 })
      await shownFile(app, 'src/pickUp.ts').getByText('Not sent yet').waitFor({ state: 'detached' })
      // An array must match in length too, so a second copy of the review would fail here.
      expect(pickUp!.reviews.slice(earlier)).toMatchObject([
        { state: 'CHANGES_REQUESTED', body: 'Nearly there.' },
      ])
      expect(pickUp!.threads.at(-1)).toMatchObject({ path: 'src/pickUp.ts', line: 4, side: 'RIGHT' })
    },
  )

  journey(
    'empties the forms of a sent comment and review after a reload, even if the answer was lost',
    { prepare: installForge, on: ['browser'] },
    async (app) => {
      const { page, press, world } = app
      const [pickUp] = forgeOf(world).bakery.pullRequests
      const earlier = pickUp!.reviews.length
      // Pass requests on to the host, but withhold its answers until the page is gone.
      await page.route('**/api/git/call', async (route) => {
        // A request may have no body, hence the empty string. One pattern covers both calls, so
        // the comment and the review are each left without an answer.
        if (!/SubmitPrReviewDraft|PostPrComment/.test(route.request().postData() ?? ''))
          return route.fallback()
        // The answer is fetched but never handed to the page, which keeps waiting. Fetching can
        // fail when the page reloads, and an unhandled rejection would fail the test.
        return void route.fetch().catch(() => undefined)
      })
      await openPullRequest(app)
      const comment = page.getByRole('textbox', { name: 'New comment' })
      await comment.fill('Closed on Sundays')
      await press(page.getByRole('button', { name: 'Send comment' }))
      // Wait until the forge has the comment. A reload before that could stop the request itself,
      // and not just its answer.
      await expect.poll(() => pickUp!.comments.at(-1)?.body).toBe('Closed on Sundays')
      await app.reload()
      await openPullRequest(app)
      // While the draft exists, the text box holds the same words. Asking for a paragraph finds
      // only the posted comment.
      await page.getByText('Closed on Sundays', { exact: true }).and(page.locator('p')).waitFor()
      await expect.poll(() => comment.inputValue()).toBe('')

      await showTab(app, 'Changes')
      await commentOnLine(app, 'src/pickUp.ts', 4, 'Could this be a constant?')
      await press(page.getByRole('button', { name: 'Review 1', exact: true }))
      const form = page.getByRole('dialog', { name: 'Your review' })
      await form.getByRole('textbox').fill('Nearly there.')
      await press(form.getByText('Give feedback without a decision.'))
      await page.keyboard.press('Control+Enter')
      // Exactly one more review than before. As with the comment, the page may reload only after
      // this has arrived.
      await expect.poll(() => pickUp!.reviews.length).toBe(earlier + 1)
      await app.reload()
      await openPullRequest(app)
      await showTab(app, 'Changes')
      // The name has no number any more, so no comment on a line is still waiting to be sent.
      await press(page.getByRole('button', { name: 'Review', exact: true }))
      await expect.poll(() => form.getByRole('textbox').inputValue()).toBe('')
      // The form being empty isn't enough: the mark on the line must go as well.
      await shownFile(app, 'src/pickUp.ts').getByText('Not sent yet').waitFor({ state: 'detached' })
    },
  )

  journey(
    "doesn't approve new commits that the user hasn't seen",
    { prepare: installForge, expectedErrors: [/422/] },
    async (app) => {
      const { page, press, world } = app
      const { bakery } = forgeOf(world)
      const [pickUp] = bakery.pullRequests
      const earlier = pickUp!.reviews.length
      await openPullRequest(app)
      await showTab(app, 'Changes')
      // Wait for the changes, so that the page knows the current commit before a newer one is
      // made.
      await shownFile(app, 'src/pickUp.ts').waitFor()
      // Block the automatic refresh, which could show the next commit before the user approves. This test
      // needs a commit that the user hasn't seen.
      await page.route('**/api/git/call', (route) =>
        route.request().postData()?.includes('ghPollPullRequests') ? undefined : route.fallback(),
      )
      // Let requests that are already under way end first, since one of them could still bring the
      // new commit.
      await app.settle()
      bakery.commit('pick-up-times', 'Open on Sundays', { 'src/sundays.ts': 'export const OPEN = true\n' })
      await press(page.getByRole('button', { name: 'Review', exact: true }))
      const form = page.getByRole('dialog', { name: 'Your review' })
      await press(form.getByText('The changes can be merged.'))
      // Matches the button only while it is enabled, so the second press waits until the form is
      // ready again.
      const send = form.getByRole('button', { name: 'Send review', disabled: false })
      await press(send)
      // The refused approval must make the page load the new commit, so that the user sees it
      // before pressing again.
      await shownFile(app, 'src/sundays.ts').waitFor()
      // Still the old count, so the first press has approved nothing.
      expect(pickUp!.reviews).toHaveLength(earlier)
      await press(send)
      await expect.poll(() => pickUp!.reviews.at(-1)).toMatchObject({ state: 'APPROVED' })

      // Comments on lines of older commits can't be sent with the review, and the user must be told.
      await commentOnLine(app, 'src/pickUp.ts', 4, 'Could this be a constant?')
      await press(page.getByRole('button', { name: 'Review 1', exact: true }))
      await form.getByRole('textbox').fill('See the lines.')
      bakery.commit('pick-up-times', 'Close on Mondays', { 'src/mondays.ts': 'export const OPEN = false\n' })
      // The host refuses the review until the page shows the new commit. The page may do so at once, because it
      // still reloads after the last review.
      const question = page.getByRole('alertdialog', { name: 'Send without your older comments?' })
      // One press may be spent on the refusal that loads the new commit, so press again until the
      // question appears.
      await pressUntil(app, send, question)
      await shownFile(app, 'src/mondays.ts').waitFor()
      // Cancelling must keep the form open with its comments, so that the user can copy them
      // before they are left out.
      await press(question.getByRole('button', { name: 'Cancel' }))
      await press(form.getByRole('button', { name: 'Copy' }))
      // One more than at the start: the approval. The second review must not have been sent yet.
      expect(pickUp!.reviews).toHaveLength(earlier + 1)
      await press(send)
      await press(question.getByRole('button', { name: 'Send review' }))
      await expect.poll(() => pickUp!.reviews.at(-1)).toMatchObject({ body: 'See the lines.' })
    },
  )

  // Adds a comment to a line in the phone's window, and checks that it waits there unsent.
  journey('comments on a line by touch', { prepare: installForge, on: ['phone'] }, async (app) => {
    await openPullRequest(app)
    await showTab(app, 'Changes')
    await commentOnLine(app, 'src/pickUp.ts', 4, 'Could this be a constant?')
    await shownFile(app, 'src/pickUp.ts').getByText('Not sent yet').waitFor()
  })

  journey('runs a failed check again', { prepare: installForge, on: ['browser', 'phone'] }, async (app) => {
    const { page, press, world } = app
    // Picks the failed run of the branch that the pull request comes from. This is the forge's own
    // record, so the number of its attempt can be read again later.
    const run = forgeOf(world).bakery.runs.find(
      (one) => one.head_branch === 'pick-up-times' && one.conclusion === 'failure',
    )!
    await openPullRequest(app)
    await press(page.getByRole('button', { name: 'Show the run of browser' }))
    const detail = page.getByRole('region', { name: 'Workflow run' })
    await detail.getByText('Failed').first().waitFor()
    // A phone has the button in a menu of actions, while wider windows show it beside the run.
    if (app.windowKind === 'phone') {
      await press(page.getByRole('button', { name: 'Run actions' }))
      await press(page.getByRole('button', { name: 'Run all jobs again' }))
    } else await press(detail.getByRole('button', { name: 'Run again', exact: true }))
    await detail.getByText('In progress').first().waitFor()
    // The first run counts as attempt 1, so 2 means that it was started again once, and as the
    // same run. No poll is needed, because the page already shows it in progress.
    expect(run.run_attempt).toBe(2)

    // Going back leads through the workflow's other runs to the pull request.
    const conversation = page.getByRole('heading', { name: 'Conversation' })
    if (app.windowKind === 'phone') {
      // On a phone, each list is a page of its own. Waiting for its title before going back again
      // keeps the steps from running into each other.
      for (const title of ['Tests', 'Workflows']) {
        await page.goBack()
        await page.getByText(title, { exact: true }).first().waitFor()
      }
      await page.goBack()
    } else {
      // Wider windows need two steps: the first Escape closes the run, and the second what lies
      // behind it. Wait in between, or both could go to the run.
      await page.keyboard.press('Escape')
      await detail.waitFor({ state: 'detached' })
      await page.keyboard.press('Escape')
    }
    // The heading can exist while another view lies over it. The selector rejects elements inside
    // anything inert or covered, so this waits until the conversation is really in front.
    await conversation.and(page.locator(':not([inert] *, [data-covered] *)')).waitFor()
    if (app.windowKind !== 'phone') return

    // Views that are opened from a pull request must not be hidden behind the list of pull requests.
    const more = page.getByRole('button', { name: 'More actions' }).last()
    await press(more)
    await press(page.getByText('Check out in a new worktree'))
    // The worktree must be finished first, since the next menu entry starts a thread in it.
    await page.getByText('pick-up-times is checked out in its own worktree.').waitFor()
    await press(more)
    await press(page.getByText('Start a thread in the worktree'))
    await page.locator('header').getByText('New thread').waitFor()
  })

  journey(
    'agents can explain a pull request, and fix its checks automatically',
    installForgeWithGuide,
    async (app) => {
      const { page, press, world } = app
      await openPullRequest(app)
      const ask = page.getByRole('button', { name: 'Ask about this pull request' })
      const question = page.getByRole('textbox', { name: 'What do you want to know?' })
      await press(ask)
      // The question is only typed. Closing the box and reloading must not lose it.
      await question.fill('Why is')
      await question.press('Escape')
      await question.waitFor({ state: 'detached' })
      await app.reload()
      await openPullRequest(app)
      await press(ask)
      await expect.poll(() => question.inputValue()).toBe('Why is')
      // Close the question again, so that it doesn't cover the tabs that are pressed next.
      await question.press('Escape')

      await press(page.getByRole('tab', { name: 'Review guide' }))
      await press(page.getByRole('button', { name: 'Write a guide' }))
      await press(page.getByRole('button', { name: 'Next' }))
      // Leads from a step of the guide to the file it speaks about, where the guide's own question
      // must stand beside the code.
      await press(page.getByRole('button', { name: 'src/pickUp.ts', exact: true }))
      await shownFile(app, 'src/pickUp.ts').getByText('What happens on a Sunday?').waitFor()

      await press(shownFile(app, 'src/pickUp.ts').getByRole('button', { name: 'Ask an agent' }))
      // The chat is found by its attribute, to keep its text box apart from the others on the
      // page.
      const chat = page.locator('[data-pr-ask-chat]')
      await chat.getByText('Times to pick up').first().waitFor()
      // Pressed inside the chat, so that Escape closes the chat and not the view behind it.
      await chat.getByRole('textbox').press('Escape')
      await chat.waitFor({ state: 'detached' })

      // The floating button for questions covers a part of the page. The page must scroll far enough to show
      // that part.
      await (await openCommentForm(app, 'src/pickUp.ts', 10)).fill('Until when on Saturdays?')
      // Scrolls to the very end, the one position where the floating button could cover the form
      // for good.
      await page.getByRole('region', { name: 'Changes in all files' }).press('End')
      const add = page.getByRole('button', { name: 'Add to review' })
      // The distance in pixels from the top of the window to the top of the button. A button that
      // isn't visible has no box, and this throws.
      const topOf = async (button: Locator) => (await button.boundingBox())!.y
      // The form's button must begin more than 28 pixels above the floating one: with one at 600,
      // the other must be below 628. It is polled because the page may still be scrolling.
      await expect.poll(async () => (await topOf(ask)) - (await topOf(add))).toBeGreaterThan(28)
      // The press also shows that nothing covers the button, since it has to receive the click.
      await press(add)

      await press(page.getByRole('button', { name: 'Automation is off' }))
      await press(page.getByText('Fix', { exact: true }))
      // Asks the host and not the page, because the thread is started by the automation and nobody
      // opens it.
      const threads = async () =>
        (await world.client.get<{ threads: { title: string }[] }>('/api/threads')).threads
      // An array contains only whole elements, so a thread must have exactly this title.
      await expect
        .poll(async () => (await threads()).map(({ title }) => title))
        .toContain('Fix the checks of #1')
    },
  )
})
