/** How long to keep trying to send a message after the connection was lost, such as in a train tunnel. */
export const TUNNEL_MS = 120_000

/** Time limits for requests that take longer than the client's default. */
export const TIME_LIMITS = {
  /** The agent may have to be started first. */
  threadStart: 3 * 60_000,
  /** For requests that use the network, run commit hooks or generate text. */
  long: 10 * 60_000,
  /** Cloning may take hours as long as data arrives. The host itself aborts a stalled clone. */
  clone: 12 * 3_600_000,
  /** Checking out a large repository takes a while. */
  worktree: 15 * 60_000,
  /** The host may download an agent, or wait for the user to sign in. */
  agentMaintenance: 15 * 60_000,
  /** For uploading files to a host, including histories and repositories. */
  transfer: 15 * 60_000,
  /** For connecting another machine, on which the host first installs itself. */
  environment: 15 * 60_000,
}
