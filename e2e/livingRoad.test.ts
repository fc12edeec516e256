/*
 * Follows one conversation from the first message of a new thread to a second message after a
 * reload. The scripted agent speaks, asks to run a command, and speaks again once the user allows
 * it.
 */
import { SCROLLER } from './harness/conversationView.ts'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { offerAdapterOfClaude } from './world/agentRegistry.ts'
import { scripted } from './world/world.ts'

journey(
  "sends a new thread's first message, shows the answer, and keeps both after a reload",
  { alwaysEverywhere: true, on: ['desktop', 'browser', 'phone'], prepare: offerAdapterOfClaude },
  async ({ page, press, openDraft, send, reload }) => {
    await openDraft('bakery')
    await send(
      scripted(
        'Bake a cake',
        { wait: 1000 },
        { say: 'First the flour.' },
        { run: 'echo and then $((40 + 2)) eggs' },
        { say: 'Done baking.' },
      ),
    )

    const conversation = page.locator(SCROLLER)
    // The user's message contains the script, too, so only match the agent's complete words.
    const said = (text: string) => conversation.getByText(text, { exact: true })
    const turnEnded = () => page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
    await said('First the flour.').waitFor()
    // The command still waits for approval, so the words after it can't be there yet.
    expect(await said('Done baking.').count()).toBe(0)
    await press(page.getByRole('button', { name: 'Allow' }))
    await said('Done baking.').waitFor()
    await turnEnded()

    await reload()
    await said('First the flour.').waitFor()
    await said('Done baking.').waitFor()
    await press(conversation.getByRole('button', { name: /echo and then/ }))
    // The command contains `$((40 + 2))`, and only a shell turns that into 42. Finding 42
    // therefore proves that this is the output, not the command's own text.
    await conversation.getByText('and then 42 eggs').waitFor()

    await send('Thank you')
    await said('Thank you').waitFor()
    await turnEnded()
  },
)
