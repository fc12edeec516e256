import { statSync } from 'node:fs'
import { stripVTControlCharacters } from 'node:util'
import { ERROR_DETAILS_SEPARATOR } from '../../renderer/contracts/wire/names.ts'
import { HostError } from '../http/hostError.ts'
import type { GitResult } from './git.ts'

/**
 * Thrown when Git fails. The message is Git's main sentence or a clearer one, with Git's output as details.
 */
export class GitFailure extends HostError {
  override name = 'GitFailure'
  readonly exitCode: number
  /** A single line, without details. */
  readonly sentence: string
  /** Git's output, errors first. */
  readonly printed: string

  constructor(args: readonly string[], result: GitResult) {
    const { exitCode, output } = result
    // Many hooks and remotes print colours even without a terminal.
    const errors = stripVTControlCharacters(result.errors)
    const printed = `${errors.trim()}\n${stripVTControlCharacters(output.toString('utf8')).trim()}`.trim()
    const isBusy = isLocked(result)
    const lock = isBusy ? leftLock(errors) : undefined
    const code = lock ? 'git_locked' : isBusy ? 'git_repository_busy' : 'git_failed'
    const command = args.find((argument, index) => !argument.startsWith('-') && args[index - 1] !== '-c')
    const known = KNOWN_REFUSALS.find(([pattern]) => pattern.test(errors))
    const locked =
      lock && `Git is locked. If no git command is running there, delete ${lock}, then try again.`
    const sentence =
      locked ??
      ownerRefusal(errors) ??
      known?.[1] ??
      remoteRefusal(errors) ??
      mainSentence(printed) ??
      `git ${command} failed.`
    // Remove Git's hints, which are for the command line, and may contradict our own explanation of the
    // error.
    const details = known ? printed.replace(/^hint:.*\n?/gm, '').trim() : printed
    super(isBusy ? 409 : 422, code, locked ?? withDetails(sentence, details))
    this.sentence = sentence
    this.exitCode = exitCode
    this.printed = printed
  }
}

export function isLocked({ errors }: GitResult): boolean {
  return /\.lock': File exists|Another git process seems to be running/.test(errors)
}

const LONG_MS = 10_000

/**
 * Returns the path of a lock that a killed Git has probably left behind. Waiting or
 * retrying wouldn't help then.
 */
function leftLock(errors: string): string | undefined {
  const path = /Unable to create '(.+\.lock)': File exists/.exec(errors)?.[1]
  if (path === undefined) return undefined
  const { mtimeMs = Infinity } = statSync(path, { throwIfNoEntry: false }) ?? {}
  return Date.now() - mtimeMs > LONG_MS ? path : undefined
}

/**
 * Adds details to the sentence, unless they are only a single line. The details may be the message of another
 * error, with details of its own.
 */
export function withDetails(sentence: string, details: string): string {
  if (!details.includes('\n')) return sentence
  return `${sentence}${ERROR_DETAILS_SEPARATOR}${details.replaceAll(ERROR_DETAILS_SEPARATOR, '\n')}`
}

/** Replaces messages of Git that don't tell the user what to do. */
const KNOWN_REFUSALS: [RegExp, string][] = [
  [
    // Suggest `gh`, because GitHub accepts no passwords, and without a credential helper, Git forgets what
    // the user types in a terminal.
    /(could not read (Username|Password)|Authentication failed) for '?https:\/\/([^\s/@']+@)?github\.com\b/,
    'Git could not sign in to GitHub. Install its command line from cli.github.com, run gh auth login in a terminal on this machine, then try again.',
  ],
  [
    // Don't suggest to sign in from a terminal. That would fail as well, because the remote refuses the keys
    // themselves.
    /Permission denied \(publickey/,
    "The remote accepts none of this machine's SSH keys. Add one to your account there, or unlock yours with ssh-add in a terminal, then try again.",
  ],
  [
    // Git needs a password, or the user has to confirm the remote's key. Neither is possible here, and Git
    // reports this in several ways.
    /could not read (Username|Password)|Authentication failed|Permission denied \(|Host key verification failed/,
    'Git could not sign in to the remote. Sign in once in a terminal on this machine, then try again.',
  ],
  [
    // These errors are common behind company proxies, so explain how to trust the proxy's certificate.
    /SSL certificate problem: .*(issuer certificate|self.signed)|server certificate verification failed/,
    "Git doesn't trust the server's certificate. Behind a company proxy, run git config --global http.sslCAInfo FILE with the company's certificate, then try again.",
  ],
  [
    // macOS comes with a placeholder for Git that only asks the user to install the real one.
    /^xcode-select: |^xcrun: error: invalid active developer path/m,
    "Git needs Apple's command line tools. Run xcode-select --install in a terminal, then try again.",
  ],
  [
    // Git LFS is missing. Git itself only reports that "the remote end hung up".
    /git-lfs: (command )?not found|'lfs' is not a git command/,
    'This repository stores large files with Git LFS, which is not installed on this machine. Install git-lfs, then try again.',
  ],
  [
    // Git only prints this on Windows.
    /: Filename too long\r?$/m,
    'A path in this repository is longer than git may use on Windows. Run git config --global core.longpaths true in a terminal, then try again.',
  ],
  [
    /^(error: unknown (option|switch) `.*\nusage: git |git: '(restore|switch)' is not a git command)/,
    "This machine's git is too old for this. Update git, then try again.",
  ],
  [
    /Not possible to fast-forward/,
    'Your git settings allow no merge commits (merge.ff), and both branches have commits of their own. Rebase this one in a terminal, or change the setting, then try again.',
  ],
  [
    /\[rejected\].*\((fetch first|non-fast-forward)\)/,
    "The push was rejected: the remote has commits that you don't have. Sync to get them and push yours.",
  ],
  [
    // Replace Git's own advice to use `--quit`, which would leave the merge or rebase unfinished.
    /cannot switch branch (while|in the middle of) /,
    'A merge, rebase or similar command is not finished here. Finish or abort it first.',
  ],
  [
    /does not have a commit checked out/,
    'One of these folders is a separate repository without commits. Commit there first, or add the folder to .gitignore.',
  ],
  [
    /index file (corrupt|smaller than expected)/,
    "Git's index is damaged, perhaps by a power failure. Run git read-tree HEAD in a terminal there: only what was staged is lost.",
  ],
  [
    // Suggest `ssh-add`. Committing in a terminal wouldn't help: Git would ask for the passphrase each time,
    // but not remember it.
    /Load key .*incorrect passphrase|Couldn't sign message/,
    'Git could not sign the commit: your SSH key is locked. Add it with ssh-add in a terminal on this machine, then try again.',
  ],
  [
    // Signing needs the key's passphrase, which can't be entered here.
    /failed to sign the data/,
    'Git could not sign the commit. Commit once in a terminal on this machine to unlock your key, then try again.',
  ],
  [
    /Please tell me who you are/,
    'Git doesn\'t know your name yet. Run git config --global user.name "Your Name", the same with user.email, then try again.',
  ],
]

/**
 * Explains that the folder belongs to another user, as with containers, WSL and many external disks. Includes
 * the command with which the user can allow access, which Git prints below its error.
 */
function ownerRefusal(errors: string): string | undefined {
  const command = /^\s*(git config --global --add safe\.directory .*\S)/m.exec(errors)?.[1]
  return (
    command &&
    `This folder belongs to another user, so git won't use it. If you trust its contents, run ${command} in a terminal, then try again.`
  )
}

const MAX_REASONS = 3

/**
 * Returns why a remote has declined, for instance because a branch is protected. Git's own error doesn't
 * contain the reason, but the remote's output does.
 */
function remoteRefusal(errors: string): string | undefined {
  if (!/^ ! \[remote rejected\]|returned error: 403/m.test(errors)) return undefined
  const said = Array.from(errors.matchAll(/^remote: *(.*\S)/gm), ([, line = '']) => line)
  const marked = said.filter((line) => /^(error:|- )/.test(line))
  const reasons = (marked.length > 0 ? marked : said.filter((line) => !/\d%|, done\.$/.test(line)))
    .slice(0, MAX_REASONS)
    .map((line) => line.replace(/^(error: (GH\d+: )?|- )/, ''))
  return reasons.length > 0 ? `The remote refused this: ${reasons.join(' ')}` : undefined
}

const MAX_LISTED = 5

/** Finds the line that says what went wrong among Git's advice and progress reports. */
function mainSentence(printed: string): string | undefined {
  const lines = printed
    .split('\n')
    .filter((line) => line.trim() !== '' && !/^(hint|remote|warning|To |From )/.test(line))
  // Over SSH, Git only notices that it got no answer. The reason is in a line by ssh or by the forge.
  const ofSsh = /could not read from remote/i.test(printed) && /^(ssh|ERROR): +(.*\S)/m.exec(printed)?.[2]
  if (ofSsh) return ofSsh[0]!.toUpperCase() + ofSsh.slice(1)
  const at = lines.findIndex((candidate) => /^(fatal|error|CONFLICT| ! )/.test(candidate))
  const sentence = lines
    .at(at)
    ?.replace(/^(fatal|error):\s*/, '')
    .trim()
  if (!sentence) return undefined
  const listed = sentence.endsWith(':') ? listFiles(lines.slice(at + 1)) : ''
  return sentence[0]!.toUpperCase() + sentence.slice(1) + listed
}

/** Returns the files that Git lists below a sentence with a colon at its end, one per line. */
function listFiles(lines: readonly string[]): string {
  const end = lines.findIndex((line) => !line.startsWith('\t'))
  const files = lines.slice(0, end < 0 ? undefined : end).map((line) => line.trim())
  return files.length === 0 ? '' : ` ${listSome(files)}`
}

/** Shortens a long list of files for use in a sentence. */
export const listSome = (files: readonly string[]): string =>
  `${files.slice(0, MAX_LISTED).join(', ')}${files.length > MAX_LISTED ? '…' : ''}`
