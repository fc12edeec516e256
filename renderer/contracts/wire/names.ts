/*
 * The names that client and host agreed on. Both import them from here, so a change is a change of the
 * protocol: raise PROTOCOL_VERSION with it.
 */

export const PROTOCOL_VERSION = 15

export const DISCOVERY_PATH = '/.well-known/quorvane/environment'
export const SOCKET_PATH = '/ws'
/** Paths the host answers itself; every other path belongs to the page. */
export const RESERVED_PATHS = ['/api/', '/oauth/', '/.well-known/', '/forward/', '/mcp-apps/'] as const

export const HEADERS = {
  /** Marks a request made by this client, which a plain link or form of another site cannot send. */
  client: 'x-quorvane-client',
  /** The same id again answers the first outcome instead of acting twice. */
  commandId: 'x-quorvane-command-id',
  boundedResult: 'x-quorvane-bounded-result',
  /** The client can wait for an event: what takes long needs no answer before that. */
  answersLater: 'x-quorvane-answers-later',
  /** Set by the host on a refusal that came before anything was done, so that the call may be sent again. */
  notAdmitted: 'x-quorvane-not-admitted',
  /** The token for the host through which an environment is reached, beside the environment's own. */
  parentAuthorization: 'x-quorvane-parent-authorization',
  /** Set by the host through which an environment is reached: its client can open no other port there. */
  throughParent: 'x-quorvane-through-parent',
  /** Set beside it: the scopes that its client has at that host. It has no others here. */
  parentScopes: 'x-quorvane-parent-scopes',
  /** On a 401: `parent` when it was that token which the parent refused. */
  environmentAuthority: 'x-quorvane-environment-auth-authority',
} as const

export const SOCKET_QUERY = {
  ticket: 'ticket',
  resumeSequence: 'seq',
  resumeEpoch: 'epoch',
  threadItemInterests: 'threads',
  notices: 'notices',
  catalogChanges: 'catalogChanges',
  /** A desktop window of the host's own: it reads everything anew with each socket. */
  desktopInternal: 'desktopInternal',
} as const
/** Tickets of the parent host, on addresses of an environment that can't carry its header. */
export const PARENT_TICKET_QUERY = { socket: 'parentTicket', media: 'parentMediaTicket' } as const

export const SOCKET_NOTICES_VERSION = 'v1'
export const CATALOG_CHANGES_VERSION = 'v1'

export const PAIRING_LINK_KEYS = { token: 'token', certFingerprint: 'cert', host: 'host' } as const

export const BOUNDED_READS = 'bounded-v1'
export const CURSOR_PREFIXES = {
  threadManual: 'tm1.',
  threadUpdated: 'tu1.',
  threadCreated: 'tc1.',
  project: 'pm1.',
  threadInventory: 'ti1.',
  projectInventory: 'pi1.',
  completedTurns: 'ct1.',
} as const

/** Close reason of a socket whose session ended; the client renews its token and comes back at once. */
export const SESSION_EXPIRED_REASON = 'Remote access session expired'

/** Code of a refused send to a thread whose agent does not run; the client then starts the thread again. */
export const NO_LIVE_SESSION_CODE = 'thread_session_not_live'
/** Code of a refused answer to what an agent no longer asks: another device was quicker, or the agent was stopped. */
export const REQUEST_CLOSED_CODE = 'request_not_found'
/** Code of a refused change to a message that waits no longer: its agent has it, or another window has removed it. */
export const FOLLOW_UP_GONE_CODE = 'follow_up_not_found'

/** Code of a refusal to save a password that would take the place of another one. */
export const PASSWORD_SAVED_CODE = 'password_saved'

/** In an error's message, it parts the sentence to show from raw output that tells more. */
export const ERROR_DETAILS_SEPARATOR = '\0__XV_DETAILS__\0'
/** In the details of a thread's error, a message follows that its agent never got and that stands nowhere else. */
export const WRITTEN_BEFORE = 'You had written:\n\n'

export const DEFAULT_TERMINAL_SIZE = { cols: 120, rows: 30 } as const
/** Behind it stands a line of the host's own, in the terminal's plain colours. No program begins one like this. */
export const HOST_NOTE_START = '\x1b[0m\x1b[0m\r\n\r\n'
/** Before it where a program has drawn all over the screen. The note then pushes the uppermost lines out. */
export const BELOW_ALL = '\x1b[999B'

export const IMAGE_TICKET_LIFETIME_MS = 60_000
export const PAIRING_TOKEN_LIFETIME_MS = 10 * 60_000
export const SOCKET_TICKET_LIFETIME_MS = 30_000
