/** What is sent on a train leaves at the end of the tunnel. */
export const TUNNEL_MS = 120_000

/** How long a client waits where the usual limit is too short. Everything else has the client's own limit. */
export const TIME_LIMITS = {
  /** An agent may have to be started first. */
  threadStart: 3 * 60_000,
  /** Networks, commits with hooks, generated texts. */
  long: 10 * 60_000,
  /** As long as data arrives. The host gives up when nothing does. */
  clone: 12 * 3_600_000,
  /** A large repository is checked out anew. */
  worktree: 15 * 60_000,
  /** Agents are downloaded, or a person signs in. */
  agentMaintenance: 15 * 60_000,
  /** Files on their way to a host, histories and repositories among them. */
  transfer: 15 * 60_000,
  /** The host installs one of its own on the other machine first. */
  environment: 15 * 60_000,
}
