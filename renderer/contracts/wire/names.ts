/*
 * The names on which client and host have agreed. Both import them from here, so a change is a change of the
 * protocol and must increment PROTOCOL_VERSION.
 */

export const PROTOCOL_VERSION = 15

export const DISCOVERY_PATH = '/.well-known/quorvane/environment'
export const SOCKET_PATH = '/ws'
/** Paths that the host handles itself. All others belong to the page, except `SOCKET_PATH`. */
export const RESERVED_PATHS = ['/api/', '/oauth/', '/.well-known/', '/forward/', '/mcp-apps/'] as const

export const HEADERS = {
  /**
   * Marks a request of this client, so that a host can distinguish it from one that a link or form on another
   * site has sent.
   */
  client: 'x-quorvane-client',
  /** Idempotency key: a retry with the same id gets the first result instead of acting twice. */
  commandId: 'x-quorvane-command-id',
  boundedResult: 'x-quorvane-bounded-result',
  /**
   * An id that the client chooses for the request. If the work takes long, the host answers early and
   * announces the end by an event, and the client then requests the result with this id.
   */
  answersLater: 'x-quorvane-answers-later',
  /** The id under which the client has uploaded the request's body in pieces. The body itself is empty. */
  uploadedBody: 'x-quorvane-uploaded-body',
  /** Set by the host if it refused the request before doing anything, so that the client can safely retry. */
  notAdmitted: 'x-quorvane-not-admitted',
  /**
   * A request to an environment contains two tokens: the one here for its parent host, and the usual one for
   * the environment.
   */
  parentAuthorization: 'x-quorvane-parent-authorization',
  /**
   * Set by a parent host on requests that it forwards to another host. Tells the other host that the client
   * can reach its API, but not the addresses of the ports that it forwards.
   */
  throughParent: 'x-quorvane-through-parent',
  /**
   * Sent with `throughParent`: the client's scopes on the parent host. The host that gets the request grants
   * the client no others.
   */
  parentScopes: 'x-quorvane-parent-scopes',
  /**
   * Set to `parent` on a 401 response if the parent host has refused the client's token. Without this header,
   * the response comes from the host to which the parent has forwarded the request.
   */
  environmentAuthority: 'x-quorvane-environment-auth-authority',
} as const

export const SOCKET_QUERY = {
  ticket: 'ticket',
  resumeSequence: 'seq',
  resumeEpoch: 'epoch',
  threadItemInterests: 'threads',
  notices: 'notices',
  catalogChanges: 'catalogChanges',
  /**
   * Set by the windows of the desktop app that runs this host. The host doesn't resend missed events to them,
   * because they reload everything when their socket reconnects.
   */
  desktopInternal: 'desktopInternal',
} as const
/**
 * Query parameters with a ticket for the parent, which is the host that forwards a request to another one.
 * Used for requests that can't have headers: sockets, and images and other media.
 */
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

/** Close reason of a socket whose session has expired. The client renews its token and reconnects. */
export const SESSION_EXPIRED_REASON = 'Remote access session expired'

/** Error code for a message to a thread whose agent isn't running. The client then restarts the thread. */
export const NO_LIVE_SESSION_CODE = 'thread_session_not_live'
/**
 * Error code for an answer to an agent's request that isn't open any more, because it was already answered or
 * the agent was stopped.
 */
export const REQUEST_CLOSED_CODE = 'request_not_found'
/**
 * Error code for a change to a message that isn't waiting any more: the agent has received it, or another
 * window has removed it.
 */
export const FOLLOW_UP_GONE_CODE = 'follow_up_not_found'

/** Error code if saving a password would replace another one. */
export const PASSWORD_SAVED_CODE = 'password_saved'

/** Separates the two parts of an error's message: the sentence to show, and raw output with more details. */
export const ERROR_DETAILS_SEPARATOR = '\0__XV_DETAILS__\0'
/**
 * In the details of a thread's error, this text precedes a message from the user that the agent never
 * received. The message isn't stored anywhere else.
 */
export const WRITTEN_BEFORE = 'You had written:\n\n'

export const DEFAULT_TERMINAL_SIZE = { cols: 120, rows: 30 } as const
/**
 * Starts a line that the host itself adds to a terminal's output, in the default colours. No program starts a
 * line like this, so clients can recognize these lines.
 */
export const HOST_NOTE_START = '\x1b[0m\x1b[0m\r\n\r\n'
/**
 * Moves the cursor to the bottom line, because a program may have drawn on the whole screen. A line that the
 * host adds there scrolls the screen up instead of covering a part of it.
 */
export const BELOW_ALL = '\x1b[999B'

export const IMAGE_TICKET_LIFETIME_MS = 60_000
export const PAIRING_TOKEN_LIFETIME_MS = 10 * 60_000
export const SOCKET_TICKET_LIFETIME_MS = 30_000
