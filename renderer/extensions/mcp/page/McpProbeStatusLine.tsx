import { type Message, msg, t } from '../../../frame/text/t.ts'
import type { McpProbeState } from '../useMcpProbeStates.ts'

type ErrorCode = Extract<McpProbeState, { status: 'unavailable' }>['errorCode']

const REASONS: Record<ErrorCode, Message> = {
  timeout: msg("The server didn't answer in time."),
  'command-not-found': msg("The server's command couldn't be started."),
  'connection-failed': msg("The server can't be reached."),
  'protocol-error': msg('The server gave an invalid answer.'),
  'invalid-config': msg("The server's settings aren't valid."),
  'probe-unavailable': msg('The check itself failed.'),
}

const DOTS = {
  idle: '',
  disabled: 'bg-muted',
  checking: 'animate-pulse bg-muted',
  connected: 'bg-success',
  'auth-required': 'bg-warning',
  unavailable: 'bg-danger',
}

export function McpProbeStatusLine({
  state,
  onViewTools,
}: {
  state: McpProbeState
  onViewTools: (tools: readonly string[]) => void
}) {
  if (state.status === 'idle') return null
  return (
    <p role="status" className="flex min-w-0 flex-wrap items-center gap-x-1.5 text-xs text-muted">
      <span aria-hidden className={`size-1.5 shrink-0 rounded-full ${DOTS[state.status]}`} />
      <StatusText state={state} onViewTools={onViewTools} />
    </p>
  )
}

function StatusText({ state, onViewTools }: Parameters<typeof McpProbeStatusLine>[0]) {
  switch (state.status) {
    case 'idle':
      return null
    case 'disabled':
      return t('Off')
    case 'checking':
      return t('Checking…')
    case 'auth-required':
      return t('Sign-in required')
    case 'unavailable':
      return state.message ?? t(REASONS[state.errorCode])
    case 'connected': {
      const { toolCount, tools } = state
      const count = t('{toolCount, plural, one {# tool} other {# tools}}', { toolCount })
      return (
        <>
          {t('Connected')}
          <span aria-hidden>·</span>
          {tools.length > 0 ? (
            <button
              type="button"
              className="rounded-sm underline decoration-dotted underline-offset-2 ring-focus outline-none hover:text-foreground focus-visible:ring-2"
              onClick={() => onViewTools(tools)}
            >
              {count}
            </button>
          ) : (
            count
          )}
        </>
      )
    }
    default:
      return state satisfies never
  }
}
