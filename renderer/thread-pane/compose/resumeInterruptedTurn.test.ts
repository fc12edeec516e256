/*
 * Checks which message id a resumed turn is sent with. The first test lets a launch fail and
 * resumes it against a host that accepts it, which must reuse the stored message. The second
 * resumes the same turn repeatedly and compares the ids that reach the `send` callback.
 */
import { afterEach, expect, it } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { recordHostThreadCreation } from '../../state/threads/hostThreadCreation.ts'
import { testProject } from '../../state/app/testStore.ts'
import { launchProjectSubmission } from '../../threads/actions/launch/launchProjectSubmission.ts'
import {
  itemsOf,
  refused,
  startFakeHost,
  startOwningHost,
  stopFakeHosts,
} from '../../threads/actions/testActions.ts'
import { resumeInterruptedTurn } from './resumeInterruptedTurn.ts'

afterEach(stopFakeHosts)

it('retries a refused first message with the same id, and removes it from the draft', async () => {
  const project = testProject('p1')
  const prompt = 'Count the boats'
  const segments = [{ kind: 'text' as const, content: prompt }]
  useAppStore.setState({ projects: [project] })
  startFakeHost()
  startOwningHost({}, { sendThreadCommand: refused })
  // Marks the thread's creation as pending, which makes the resume launch the thread again instead
  // of sending a message to it.
  recordHostThreadCreation('new', { commandId: 'c1' })
  const launch = {
    threadId: 'new',
    agentKind: 'codex',
    config: { model: 'm1' },
    presentationMode: 'gui',
  } as const
  await expect(launchProjectSubmission(project, { ...launch, prompt, segments })).rejects.toThrow('Refused.')
  // The draft is cleared only if it has no attachments and its text equals the prompt, so it gets
  // the same segments.
  useAppStore.getState().saveDraftContent('p1', { segments, attachments: [] })

  const starts: object[] = []
  startOwningHost({ startNewThread: (start: object) => starts.push(start) })
  // The callback rejects, so a resume that took the ordinary path would never start the thread.
  resumeInterruptedTurn('new', () => Promise.reject(new Error('Sent as another message.')))
  // `resumeInterruptedTurn` doesn't return its promise, so the test polls for the last effect, the
  // cleared draft.
  await expect.poll(() => useAppStore.getState().draftContents.p1).toBeUndefined()
  const messages = itemsOf('new').filter(({ type }) => type === 'user_message')
  expect(starts).toMatchObject([{ prompt, userMessageItemId: messages[0]?.id }])
  expect(messages).toHaveLength(1)
})

it('sends the same message id if several devices resume the same interrupted turn', () => {
  const sent: string[] = []
  // The callback pushes before any await, so the id is in `sent` as soon as the call returns.
  const resume = () =>
    resumeInterruptedTurn('t1', async (_prompt, _segments, itemId) => void sent.push(itemId))
  const show = (itemId: string) =>
    useAppStore.setState({
      runtimeItemIdsByThread: { t1: [itemId] },
      runtimeItemsByIdByThread: {
        t1: { [itemId]: { id: itemId, type: 'user_message', payload: {} } as never },
      },
    })
  show('first')
  resume()
  resume()
  expect(sent[1]).toBe(sent[0])
  // Each round makes the id sent last the thread's last message, as if that continuation had been
  // interrupted too.
  for (let time = 0; time < 2; time += 1) {
    show(sent.at(-1)!)
    resume()
  }
  // Four sends give three ids. Without a start time they are `first~2~` twice, then `first~3~` and
  // `first~4~`: the counter goes up instead of suffixes piling up.
  expect(new Set(sent).size).toBe(3)
})
