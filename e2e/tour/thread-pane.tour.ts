/*
 * Shows what a thread's pane can hold: requests to the user, plans, queues, docks, goals,
 * workflows, warnings and errors. The stops mostly seed a thread of their own, under a title by
 * which `reach` opens it again, and its prompt decides what the agent does. `until` names the
 * state that the thread should have got to before the stop goes on. `asking` builds the stops that
 * differ only in their prompt, that state and the text to look for.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { installCodexWithGoal } from '../world/addGoal.ts'
import { addWorkflow } from '../world/addWorkflow.ts'
import { scripted } from '../world/world.ts'

type Stop = TourStops[string]

/** Defines a screen with a thread whose agent waits for the user. */
const asking = (prompt: string, until: 'needs_approval' | 'needs_reply', shown: string | RegExp): Stop => ({
  // All these stops use the same title, so `reach` can open the thread without knowing which
  // request it holds.
  seed: (world) => world.addThread({ title: 'Asking', prompt, until }),
  async reach({ page, openThread }) {
    await openThread({ title: 'Asking' })
    // Searching within the request's region matters, because the same text can also stand in the
    // conversation, as 'README.md' does in the prompt.
    await page.getByRole('region', { name: 'Request from the agent' }).getByText(shown).first().waitFor()
  },
})

/**
 * Kept by itself because `plan-while-writing` borrows both its `seed` and its `reach`.
 */
const plan = asking('propose', 'needs_approval', 'No, keep planning')

/** How an agent reports that it retries a request to its model's service. */
const askingAgain = {
  sessionUpdate: 'session_info_update' as const,
  _meta: {
    codex: {
      error: {
        message: 'Reconnecting... 2/5',
        additionalDetails: 'We’re currently experiencing high demand, which may cause temporary errors.',
        willRetry: true,
      },
    },
  },
}

export const stops: TourStops = {
  retrying: {
    on: ['browser'],
    // The wait after the update keeps the agent at work. If the turn ended, the warning about the
    // retry would have no reason to stay.
    seed: (world) =>
      world.addThread({
        title: 'Patient',
        prompt: scripted('Look at the tests', { updates: [askingAgain] }, { wait: 600_000 }),
        until: 'working',
      }),
    async reach({ page, openThread }) {
      await openThread({ title: 'Patient' })
      await page
        .getByRole('region', { name: 'Warning' })
        .getByText(/^Reconnecting/)
        .first()
        .waitFor()
    },
  },
  command: asking(
    'run git log --oneline --graph --decorate --all | head -n 20',
    'needs_approval',
    /--decorate/,
  ),
  edit: asking('edit README.md', 'needs_approval', 'README.md'),
  choice: asking('choice', 'needs_reply', 'Staging'),
  questions: asking('questions', 'needs_reply', 'PostgreSQL'),
  form: asking('form', 'needs_reply', 'As it appears in the notes'),
  link: asking('link', 'needs_reply', 'https://example.com/'),
  plan,
  'plan-while-writing': {
    on: ['browser'],
    seed: plan.seed,
    // Goes through the plain plan stop first and then writes 20 lines into the message field,
    // which makes it grow beside the waiting plan.
    async reach(app) {
      await plan.reach(app)
      await app.page
        .getByRole('textbox', { name: 'Message', exact: true })
        .fill('Keep the old order of the lists.\n'.repeat(20))
    },
  },
  'plan-review': {
    seed: (world) => world.addThread({ title: 'Plan', prompt: 'propose', until: 'needs_approval' }),
    async reach({ page, press, openThread }) {
      await openThread({ title: 'Plan' })
      await press(page.getByRole('button', { name: 'Review the plan' }))
      await press(page.getByRole('button', { name: 'Comment on line 3', exact: true }))
      await page.getByRole('textbox', { name: 'Comment' }).fill('Say why this comes first.')
      await press(page.getByRole('button', { name: 'Add comment' }))
      await press(page.getByRole('button', { name: 'Comment on line 5', exact: true }))
      await page.getByRole('textbox', { name: 'Comment' }).waitFor()
    },
  },
  reply: {
    seed: (world) => world.addThread({ title: 'Two things', prompt: 'reply' }),
    async reach({ page, openThread }) {
      await openThread({ title: 'Two things' })
      await page.getByRole('option', { name: 'Spaces' }).waitFor()
    },
  },
  queue: {
    async seed(world) {
      // The agent has to be working while the follow-ups are queued, and the scripted wait holds
      // it there.
      const thread = await world.addThread({
        title: 'Busy',
        prompt: scripted('Knead', { wait: 600_000 }),
        until: 'working',
      })
      // The follow-ups are given the thread's own configuration, so they ask for the same settings
      // as the thread that they join.
      const { config } = await world.readThread(thread)
      for (const prompt of [
        'Then run the tests',
        'And write the release notes, with a line for each change that a customer would notice',
      ]) {
        // Each call is awaited before the next, which keeps the two prompts in the order of the
        // list.
        await world.client.call('queueThreadFollowUp', { threadId: thread.id, prompt, config })
      }
    },
    async reach({ page, openThread, send }) {
      await openThread({ title: 'Busy' })
      // The agent is still busy at this point, so the message is shown under "Steering", beside
      // the two that are queued.
      await send('Leave the prices as they are')
      await page.getByRole('region', { name: 'Steering' }).waitFor()
    },
  },
  docks: {
    settings: { threadDocksPlacement: 'composer' },
    async seed(world) {
      const thread = await world.addThread({ title: 'Much at once', prompt: 'background', trusted: true })
      // The prompts go to the same thread one at a time, after the one that starts the background
      // work, so what they leave behind is shown together.
      for (const prompt of ['context 78', 'warning']) await world.prompt(thread, prompt)
    },
    async reach({ page, press, windowKind, openThread }) {
      await openThread({ title: 'Much at once' })
      // The phone has to open the background tasks first. Larger windows open the context details
      // instead, and both then go on to the same region.
      if (windowKind === 'phone') await press(page.getByRole('button', { name: 'Background tasks' }))
      else await press(page.getByRole('button', { name: 'Show context details' }))
      // `expanded: false` picks a task that is still closed, and pressing it brings up the output
      // that the next line waits for.
      await press(
        page.getByRole('region', { name: 'Background tasks' }).getByRole('button', { expanded: false }),
      )
      await page.getByRole('region', { name: 'Output' }).waitFor()
    },
  },
  steps: {
    settings: { threadDocksPlacement: 'composer' },
    // The thread is opened in the middle of its work, since `until` is 'working' and not a
    // finished state.
    seed: (world) => world.addThread({ title: 'Step by step', prompt: 'slow 600', until: 'working' }),
    async reach({ page, press, windowKind, openThread }) {
      await openThread({ title: 'Step by step' })
      // On a phone, the plan is behind a button. Larger windows show the region without a press.
      if (windowKind === 'phone') await press(page.getByRole('button', { name: /^Plan/ }))
      await page.getByRole('region', { name: 'Plan' }).waitFor()
    },
  },
  goal: {
    settings: { threadDocksPlacement: 'composer' },
    // The goal is part of the installed agent and not of the prompt, so `prepare` sets it and
    // `seed` only starts a thread with that agent.
    prepare: (place) =>
      installCodexWithGoal(
        place,
        'Make the shop window shine, and keep the prices readable from the other side of the street.',
      ),
    seed: (world) =>
      world.addThread({
        title: 'Shop window',
        agentKind: 'codex',
        config: { model: 'one' },
        prompt: 'Go on with the window',
      }),
    async reach({ page, press, windowKind, openThread }) {
      await openThread({ title: 'Shop window' })
      if (windowKind === 'phone') await press(page.getByRole('button', { name: /^Goal/ }))
      // This button is offered for a goal that isn't being worked on, so it also shows that the
      // goal has come to rest.
      await page.getByRole('button', { name: 'Resume the goal' }).waitFor()
    },
  },
  workflow: {
    seed: (world) => addWorkflow(world, 'Reviewed by three'),
    async reach({ page, press, openThread }) {
      await openThread({ title: 'Reviewed by three' })
      // The steps go inwards, from the workflow to one of its reviews, and the text of that review
      // shows that the right one was opened.
      await press(page.getByRole('button', { name: /Workflow: Review the change/ }))
      await press(page.getByRole('button', { name: /review:api/ }))
      await page.getByText('Done with api.').waitFor()
    },
  },
  failed: {
    viewport: { width: 1920, height: 1080 },
    on: ['browser'],
    // `until: 'error'` expects the failure. The scripted message then gives the error region
    // something to show.
    seed: (world) =>
      world.addThread({
        title: 'Broken',
        prompt: scripted('Try it', { fail: 'The model is overloaded. Try again in a minute.' }),
        until: 'error',
      }),
    async reach({ page, press, openThread }) {
      await openThread({ title: 'Broken' })
      await page.getByRole('region', { name: 'Error' }).waitFor()
      // The pattern fits the end of the name, because what stands before ": Error" isn't fixed
      // here. The press opens the details, where "Status:" is found.
      await press(page.getByRole('button', { name: /: Error$/ }))
      await page.getByText('Status:').waitFor()
    },
  },
  tools: {
    on: ['browser'],
    viewport: { width: 1000, height: 700 },
    // The stop sets a small window of 1000 by 700, in which the thread's tools are reached through
    // one button.
    async reach({ page, press, world, openThread }) {
      await openThread(world.threads.inWorktree)
      await press(page.getByRole('button', { name: 'Thread tools' }))
      await page.getByRole('menuitem', { name: 'Thread info' }).waitFor()
    },
  },
  writing: {
    on: ['phone'],
    async reach({ world, openThread, enterComposer }) {
      await openThread(world.threads.finished)
      // The inner `await` gets the message field from `enterComposer`, and the outer one waits
      // until it is filled. The text is not sent.
      await (await enterComposer()).fill('Show the prices with tax, and say so beside the total.')
    },
  },
}
