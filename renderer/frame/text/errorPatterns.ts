/*
 * Recognizes English error texts of hosts, git and the network, and maps each to a message key and
 * the values for its placeholders. `describeError` walks through the list after it has found
 * neither a known error code nor a failed hook, and tests the summary without its details. At the
 * first match it calls `parameters`, if present, with the same text. Order therefore matters:
 * `PULL_BLOCKED` stands before the broader pattern for overwritten local changes, which would
 * otherwise claim many blocked pulls. `PULL_BLOCKED` is also used alone, to decide whether an
 * error is a blocked pull.
 */
import type { MessageKey } from './messageCatalogIds.ts'

interface ErrorMessagePattern {
  /**
   * Must not have the `g` or `y` flag: the expressions are shared between calls, and `test` would
   * then continue from the position of the previous match and miss texts.
   */
  pattern: RegExp
  /**
   * The names that `parameters` returns have to equal the placeholders of this message. The
   * compiler doesn't check them, because they are plain strings.
   */
  key: MessageKey
  /** Returns the values of the message's placeholders, taken from the text. */
  parameters?: (text: string) => Record<string, string>
}

/**
 * Each alternative needs a word about pulling or merging besides the one about changes, so that a
 * blocked checkout falls through to `git.switch.dirtyWorktree`. `[\s\S]*` also crosses line
 * breaks, because git spreads its message over several lines: "git pull --rebase origin main" on
 * one line and "would be overwritten" on the next match together.
 */
export const PULL_BLOCKED =
  /(?:\bgit\s+pull\b[\s\S]*(?:local changes|unstaged changes|would be overwritten)|cannot pull\b[\s\S]*(?:changes|stash)|local changes[\s\S]*(?:before|during)[\s\S]*(?:merge|pull)|please commit or stash[\s\S]*(?:merge|pull))/i

/**
 * Returns a function that finds a value in a text. It tries the expressions in order, and returns the first
 * group of the first one that matches.
 */
const take =
  (name: string, fallback: string, ...expressions: RegExp[]) =>
  (text: string): Record<string, string> => {
    // Put the more specific expression first. For "Command failed: git pull --rebase origin main",
    // the first expression for `branch` skips the option "--rebase" and captures "origin", so the
    // second one isn't tried.
    for (const expression of expressions) {
      // Gives undefined both if the expression doesn't match and if its first group took no part
      // in the match. Either way, the next expression is tried.
      const value = expression.exec(text)?.[1]
      // An empty string counts as found. A helper version given as "()" therefore yields an empty
      // value and not the fallback "unknown".
      if (value !== undefined) return { [name]: value }
    }
    // Reached when the pattern of an entry accepts a text in which no expression finds the value,
    // so that the placeholder is still filled. For example, a refused merge that doesn't mention
    // "git pull" gets "remote" as its `branch`.
    return { [name]: fallback }
  }

/** Known messages of hosts, git and the network. The first match wins. */
export const ERROR_MESSAGE_PATTERNS: readonly ErrorMessagePattern[] = [
  {
    pattern:
      /^Profile "([\s\S]*)" needs account owner "([\s\S]*)"\. Reassign its account before changing or removing the owner\.$/,
    key: 'profile.dependencyUnavailable',
    // Written out instead of using `take`, which returns a single value, because this message has
    // two placeholders.
    parameters: (text) => {
      // Reads the first two quoted parts and skips the whole match at index 0. `Profile "a" needs
      // account owner "b"` gives "a" and "b". `exec` returns null without a match; the empty array
      // and the defaults then turn both values into empty strings instead of throwing.
      const [, profile = '', dependency = ''] = /"([^"]*)"[^"]*"([^"]*)"/.exec(text) ?? []
      return { profile, dependency }
    },
  },
  { pattern: /^Steer was cancelled before the message was sent\.$/, key: 'supervisor.steer.cleared' },
  { pattern: /^Steer was replaced by a newer message\.$/, key: 'supervisor.steer.replaced' },
  { pattern: /^The replacement message could not be sent\.$/, key: 'supervisor.steer.notAdmitted' },
  { pattern: /^This thread is not ready for Steer\.$/, key: 'supervisor.steer.notReady' },
  {
    pattern: /^Queued follow-ups are only supported for chat threads\.$/,
    key: 'supervisor.followUpQueue.guiOnly',
  },
  {
    pattern: /^The thread session is not available for queued follow-ups\.$/,
    key: 'supervisor.followUpQueue.sessionUnavailable',
  },
  {
    pattern: /^This thread does not support queued follow-ups\.$/,
    key: 'supervisor.followUpQueue.unsupported',
  },
  {
    pattern: /^Queued follow-up not found: (.+)\.$/,
    key: 'supervisor.followUpQueue.itemNotFound',
    parameters: take('id', '?', /^Queued follow-up not found: (.+)\.$/),
  },
  {
    pattern: /^This queued follow-up changed\. Reopen it before saving\.$/,
    key: 'supervisor.followUpQueue.itemChanged',
  },
  {
    pattern: /^This queued follow-up is already being sent\.$/,
    key: 'supervisor.followUpQueue.itemInFlight',
  },
  {
    pattern:
      /^(.+) reported authentication success, but Quorvane could not verify it\. Configure \1 directly, then try again\.$/,
    key: 'acp.authenticationUnverified',
    parameters: take('agent', '', /^(.+?) reported authentication success/),
  },
  {
    pattern: PULL_BLOCKED,
    key: 'git.pull.localChanges',
    parameters: take(
      'branch',
      'remote',
      /Command failed:\s+git\s+pull(?:\s+--[^\s]+)*\s+([^\s]+)/i,
      /\bgit\s+pull(?:\s+--[^\s]+)*\s+([^\s]+)/i,
    ),
  },
  { pattern: /local changes.*would be overwritten/i, key: 'git.switch.dirtyWorktree' },
  { pattern: /not fully merged/i, key: 'git.merge.failed' },
  { pattern: /CONFLICT|Merge conflict/, key: 'git.merge.conflicts' },
  {
    pattern:
      /remote Quorvane command returned no JSON result|Quorvane Helper returned (?:an invalid port|no pairing URL|an invalid environment descriptor)|remote Quorvane pairing URL contained no credential/i,
    key: 'remote.helper.invalidResponse',
  },
  {
    pattern: /Expected a Quorvane Helper, but the endpoint is hosted by/i,
    key: 'remote.helper.wrongHost',
  },
  {
    pattern: /Quorvane Helper probe returned HTTP \d+/i,
    key: 'remote.helper.probeFailed',
    parameters: take('status', '?', /HTTP (\d+)/i),
  },
  {
    pattern: /^Quorvane SSH runtime manifest is missing or invalid: .+$/i,
    key: 'ssh.runtimeManifest.invalid',
    parameters: take('path', '?', /invalid: (.+)$/i),
  },
  {
    pattern: /Timed out waiting for the SSH tunnel to reach Quorvane Helper/i,
    key: 'remote.helper.timeout',
  },
  {
    pattern:
      /Quorvane Helper failed to start|Quorvane SSH requires (?:Node 24\.10 or newer|npm)|Uploaded Quorvane runtime archive was not found|No remote loopback port is available for Quorvane/i,
    key: 'remote.helper.startFailed',
  },
  {
    pattern: /^The remote host has a Quorvane Helper this client cannot verify\./,
    key: 'remote.helper.ownerUnverified',
  },
  {
    pattern: /^A Quorvane Helper owns this connection but is not responding\./,
    key: 'remote.helper.ownerUnresponsive',
  },
  {
    pattern: /^The remote host runs an incompatible Quorvane Helper \(/,
    key: 'remote.helper.ownerIncompatible',
    parameters: take('version', 'unknown', /\(([^)]*)\)/),
  },
  {
    pattern: /^Another Quorvane owner already holds this connection's data root\./,
    key: 'remote.helper.ownerConflict',
  },
  {
    pattern: /^Another Quorvane client is (?:preparing this connection|installing the remote runtime)\./,
    key: 'remote.helper.busy',
  },
  {
    pattern: /^The remote helper did not stop within its shutdown window/,
    key: 'remote.helper.drainTimeout',
  },
  {
    // The messages of Node, Chromium, Firefox and Safari when a server can't be reached.
    pattern:
      /^(?:fetch failed|failed to fetch|networkerror when attempting to fetch resource|load failed|the network connection was lost|the internet connection appears to be offline|could not connect to the server)\.?$/i,
    key: 'remote.server.unreachable',
  },
  {
    // Matches only texts of one line: the longer output of a program may name another server, which the
    // program itself couldn't reach.
    pattern: /^.*\b(?:ECONNREFUSED|ENOTFOUND|EHOSTUNREACH|ENETUNREACH)\b.*$/,
    key: 'remote.server.unreachable',
  },
  {
    pattern: /^The changes are too large to move \(([\s\S]*)\)\. Commit or ignore large files first\.$/,
    key: 'thread.transferTooLarge',
    parameters: take('size', '', /\(([\s\S]*)\)/),
  },
  {
    pattern: /^No free branch name is left for ([\s\S]*)\.$/,
    key: 'thread.transferBranchUnavailable',
    parameters: take('branch', '', /^No free branch name is left for ([\s\S]*)\.$/),
  },
]
