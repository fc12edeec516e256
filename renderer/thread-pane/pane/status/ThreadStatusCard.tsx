/*
 * Renders a small card that explains a thread's status: the status in words, where that status
 * comes from, and either the error text or a note about the source. The thread's
 * `threadStatusSource` is looked up in a fixed table that supplies the name, note and dot colour.
 * The status wording comes from `ThreadStatusLabel`, which receives the activity flags unchanged.
 */
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { type ThreadStatusFlags, ThreadStatusLabel } from './ThreadStatusLabel.ts'

type Source = { name: Message; note: Message; dotClass: string }

const TERMINAL_OUTPUT: Source = {
  name: msg('Terminal output'),
  note: msg("The status is read from the agent's terminal, so it may lag behind."),
  dotClass: 'bg-warning',
}

const SOURCES: Record<string, Source> = {
  cli_hook: {
    name: msg('Agent hooks'),
    note: msg("The agent's command-line tool reports its status through hooks."),
    dotClass: 'bg-success',
  },
  terminal_parse: TERMINAL_OUTPUT,
  terminal: TERMINAL_OUTPUT,
  server: {
    name: msg('Host'),
    note: msg('The host reports the status of this thread.'),
    dotClass: 'bg-success',
  },
}

const UNKNOWN_SOURCE: Source = {
  name: msg('Not known yet'),
  note: msg('The agent reports its status once it runs.'),
  dotClass: 'bg-muted',
}

/**
 * An undefined source and one that the table doesn't list both end at `UNKNOWN_SOURCE`, so a
 * source that is new to this client still gets a readable card.
 */
const sourceOf = (source: string | undefined) => SOURCES[source ?? ''] ?? UNKNOWN_SOURCE

export function ThreadStatusCard({ thread, ...flags }: { thread: Thread } & ThreadStatusFlags) {
  const { status, errorMessage, threadStatusSource } = thread
  const { name, dotClass } = sourceOf(threadStatusSource)
  // An error message counts only while the status is `error`, so a message left over from an
  // earlier failure stays hidden. A message of nothing but spaces trims to an empty, falsy string,
  // and the card then shows the source note instead.
  const error = status === 'error' && errorMessage?.trim()
  return (
    <div className="flex max-w-[min(22rem,100vw-2rem)] flex-col gap-1 text-xs wrap-break-word break-normal">
      <p>
        <span className="text-muted">{t('Status:')}</span>{' '}
        <b className="font-semibold">{ThreadStatusLabel(thread, t, flags)}</b>
      </p>
      {threadStatusSource !== 'server' && (
        <p className="flex items-center gap-1.5">
          <span className="text-muted">{t('Source:')}</span>
          <span className={`size-1.5 rounded-full ${dotClass}`} />
          <b className="font-semibold">{t(name)}</b>
        </p>
      )}
      <div className="mt-1 border-t border-border pt-2">
        {error ? (
          <p className="max-h-32 overflow-y-auto whitespace-pre-wrap text-danger">
            {translateErrorMessage(error)}
          </p>
        ) : (
          <ThreadStatusSourceNote source={threadStatusSource} />
        )}
      </div>
    </div>
  )
}

function ThreadStatusSourceNote({ source }: { source: string | undefined }) {
  return <p className="text-muted">{t(sourceOf(source).note)}</p>
}
