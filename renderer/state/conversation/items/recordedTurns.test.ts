/*
 * Replays recorded agent sessions through the same event intake and store that the window uses,
 * then compares the result with expected text. A store subscription collects the thread's statuses
 * while the recording is fed in line by line. After the last line, the timeline entries are read
 * from the store and turned into one string per row. The window has to be open before the first
 * event, and the subscription has to exist by then too, or early statuses would be missed.
 */
import { readFileSync } from 'node:fs'
import { afterEach, expect, it } from 'vitest'
import { useAppStore } from '../../app/store.ts'
import { intakeSupervisorEvent } from '../../../threads/events/intakeSupervisorEvent.ts'
import { editLineStats } from '../projection/diffs/lineStats.ts'
import { selectTimelineEntries } from '../projection/selectTimelineEntries.ts'
import { commandSummaryOf } from '../projection/shell/commandSummaryOf.ts'
import { commandTitleLabels } from '../projection/shell/commandTitleLabels.ts'
import { renderCommandTitle } from '../projection/shell/renderCommandTitle.ts'
import { commandDisplayText } from '../projection/shell/unwrapCommand.ts'
import { toolCallTitle } from '../projection/tools/toolCallTitle.ts'
import { TestThreadHost } from '../../../threads/testThreadHost.ts'
import { closeTestWindow, openTestWindow, settle } from '../../../threads/testWindow.ts'
import type { RuntimeItem } from './types.ts'

/*
 * Each recording contains what the host sent while a real agent worked, with one event per line. The tests
 * check what the user sees. To make another recording, save the events from the event socket, and remove ids,
 * folders and accounts.
 */

const threadId = 't1'
// The cases share one store and one thread id, so the window of one case is closed before the next
// one opens its own.
afterEach(closeTestWindow)

// The statuses are the changes in order, joined by spaces. A status can occur again after another
// one, as `working` does around each approval in `claudeEdits`.
it.each<[recording: string, statuses: string, rows: string[]]>([
  [
    'claudeEdits',
    'launching working needs_approval working needs_approval working idle',
    [
      'user: Mend the sum',
      'agent: I mend the sum.',
      '[Read: src/sum.js | edit src/sum.js +1 -1 | create src/mul.js +3 -0]',
      'agent: Both are done.',
    ],
  ],
  [
    'claudeHelper',
    'launching working idle',
    [
      'user: Which functions are there?',
      'general-purpose agent: Look for tests',
      'agent: A helper looks for them.',
      'agent: The helper found one function.',
    ],
  ],
  [
    'codexCommands',
    'launching working idle',
    [
      'user: Run both',
      'Read: src/sum.js',
      "ls nowhere && echo never (2): ls: cannot access 'nowhere': No such file or directory",
      'agent: One worked, one failed.',
    ],
  ],
  [
    'opencodePlan',
    'launching working idle',
    [
      'user: Do it in three steps',
      'Update plan',
      'plan: 3 of 3',
      '[Update plan | Update plan]',
      'agent: All three steps are done.',
    ],
  ],
  [
    'opencodeStopped',
    'launching working needs_approval working idle',
    ['user: Count to three', 'for i in 1 2 3; do echo line $i; sleep 1; done (error): '],
  ],
  [
    'qwenError',
    'launching working error',
    ['user: Hello', 'error: 400 Your credit balance is too low to use this model.'],
  ],
])('shows every status and row of the recorded agent session %s', async (recording, statuses, rows) => {
  openTestWindow(new TestThreadHost(threadId, { status: 'launching' }))
  // The subscription reports only later updates, so the list begins with the status that the host
  // was given.
  const seen = ['launching']
  const stop = useAppStore.subscribe(({ threads: [thread] }) => {
    // The store also calls this for updates that leave the status alone. Comparing with the last
    // entry keeps one `working` from being listed many times.
    if (thread && thread.status !== seen.at(-1)) seen.push(thread.status)
  })
  const file = new URL(`./recordings/${recording}.jsonl`, import.meta.url)
  // The trim removes a final line break. Without it, the last line would be empty and `JSON.parse`
  // would throw.
  for (const line of readFileSync(file, 'utf8').trim().split('\n')) {
    // The id comes last, so it replaces any thread id in the recording.
    const event = { ...(JSON.parse(line) as { type: string }), threadId }
    const isReport = event.type === 'thread-state'
    // Status reports are passed on as they are. Other lines are events of the agent, which need
    // the envelope that names their thread.
    intakeSupervisorEvent(isReport ? event : { type: 'thread-runtime-event', threadId, event })
    await settle(20)
  }
  stop()
  expect(seen.join(' ')).toBe(statuses)
  expect(readRows()).toEqual(rows)
  // Approvals that came up during the recording must be resolved by its end. A thread without an
  // entry counts as having none open.
  expect(useAppStore.getState().runtimeRequestsByThread[threadId] ?? []).toEqual([])
})

/** Returns one line per row of the conversation. "[a | b]" is a group of steps. */
function readRows(): string[] {
  const state = useAppStore.getState()
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const describe = (id: string) => describeItem(items[id]!).replaceAll('/home/me/sums/', '')
  return selectTimelineEntries(state, threadId).map((entry) =>
    entry.kind === 'item' ? describe(entry.id) : `[${entry.itemIds.map(describe).join(' | ')}]`,
  )
}

function describeItem({ type, payload, streams }: RuntimeItem): string {
  switch (type) {
    case 'user_message':
      return `user: ${(payload.content as { text: string }[])[0]?.text}`
    case 'assistant_message':
      return `agent: ${streams.assistant_text}`
    case 'error':
      return `error: ${payload.message as string}`
    case 'plan': {
      const steps = payload.steps as { status: string }[]
      return `plan: ${steps.filter(({ status }) => status === 'completed').length} of ${steps.length}`
    }
    case 'file_change': {
      // Without line stats the row reads `+undefined -undefined`, so the comparison fails and
      // shows the row, where destructuring undefined would throw.
      const { added, removed } = editLineStats(payload) ?? {}
      return `${payload.changeKind} ${payload.path} +${added} -${removed}`
    }
    case 'command_execution': {
      const summary = commandSummaryOf(payload)
      const title = summary
        ? renderCommandTitle(summary.title, commandTitleLabels)
        : commandDisplayText(payload.command as string)
      // An exit code of 0 is shown as 0, because `??` falls back to the status only if there is no
      // code. The failed `ls` gives `(2)`, the stopped loop `(error)`. Without output the row ends
      // after the colon and space.
      return `${title} (${payload.exitCode ?? payload.status}): ${streams.command_output?.trim() ?? ''}`
    }
    default:
      return toolCallTitle(payload).title
  }
}
