import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { GitFailure } from './gitFailure.ts'

const declined = (why: string) =>
  `To https://github.com/team/shop.git\n ! [remote rejected] main -> main (${why})\nerror: failed to push some refs to 'https://github.com/team/shop.git'\n`

it.each([
  [
    `remote: Resolving deltas: 100% (1/1), done.
remote: error: GH006: Protected branch update failed for refs/heads/main.
remote: error: Changes must be made through a pull request.
${declined('protected branch hook declined')}`,
    'The remote refused this: Protected branch update failed for refs/heads/main. Changes must be made through a pull request.',
  ],
  [
    `remote: error: GH013: Repository rule violations found for refs/heads/main.
remote: Review all repository rules at https://github.com/team/shop/rules
remote:
remote: - Changes must be made through a pull request.
remote:
${declined('push declined due to repository rule violations')}`,
    'The remote refused this: Repository rule violations found for refs/heads/main. Changes must be made through a pull request.',
  ],
  [
    `remote: Resolving deltas: 100% (1/1), done.
remote: Name a ticket in each message.
${declined('pre-receive hook declined')}`,
    'The remote refused this: Name a ticket in each message.',
  ],
  [declined('shallow update not allowed'), '! [remote rejected] main -> main (shallow update not allowed)'],
  [
    `remote: Permission to team/shop.git denied to robin.
fatal: unable to access 'https://github.com/team/shop.git/': The requested URL returned error: 403`,
    'The remote refused this: Permission to team/shop.git denied to robin.',
  ],
  [
    `ssh: Could not resolve hostname github.com: Name or service not known\r
fatal: Could not read from remote repository.

Please make sure you have the correct access rights
and the repository exists.`,
    'Could not resolve hostname github.com: Name or service not known',
  ],
  [
    'fatal: cannot switch branch in the middle of an am session\nConsider "git am --quit" or "git worktree add".',
    'A merge, rebase or similar command is not finished here. Finish or abort it first.',
  ],
  [
    `ERROR: Repository not found.
fatal: Could not read from remote repository.`,
    'Repository not found.',
  ],
  [
    `error: gpg failed to sign the data:
gpg: signing failed: Inappropriate ioctl for device
fatal: failed to write commit object`,
    'Git could not sign the commit. Commit once in a terminal on this machine to unlock your key, then try again.',
  ],
  [
    `error: Enter passphrase: Load key "/home/robin/.ssh/id_ed25519": incorrect passphrase supplied to decrypt private key?

fatal: failed to write commit object`,
    'Git could not sign the commit: your SSH key is locked. Add it with ssh-add in a terminal on this machine, then try again.',
  ],
  [
    `fatal: could not read Username for 'https://github.com': terminal prompts disabled`,
    'Git could not sign in to GitHub. Install its command line from cli.github.com, run gh auth login in a terminal on this machine, then try again.',
  ],
  [
    `git@github.com: Permission denied (publickey).
fatal: Could not read from remote repository.`,
    "The remote accepts none of this machine's SSH keys. Add one to your account there, or unlock yours with ssh-add in a terminal, then try again.",
  ],
  [
    `xcode-select: note: No developer tools were found, requesting install.
See \`man xcode-select\` for more details.`,
    "Git needs Apple's command line tools. Run xcode-select --install in a terminal, then try again.",
  ],
  [
    `error: unable to create file docs/a: Filename too long
fatal: Could not reset index file to revision 'HEAD'.`,
    'A path in this repository is longer than git may use on Windows. Run git config --global core.longpaths true in a terminal, then try again.',
  ],
  [
    `git-lfs filter-process: 1: git-lfs: not found
fatal: the remote end hung up unexpectedly`,
    'This repository stores large files with Git LFS, which is not installed on this machine. Install git-lfs, then try again.',
  ],
  [
    `error: unknown option \`no-write-fetch-head'
usage: git fetch [<options>] [<repository> [<refspec>...]]`,
    "This machine's git is too old for this. Update git, then try again.",
  ],
])('explains a failed Git command: $1', (errors, sentence) => {
  const failure = new GitFailure(['push'], { exitCode: 1, output: Buffer.alloc(0), errors })
  expect(failure.sentence.trim()).toBe(sentence)
})

it("removes terminal colours from a hook's output", () => {
  const errors = '\u001B[1;31m✘ Blanks at the end of a line\u001B[0m\n  cart.php\n'
  const output = Buffer.from('\u001B[32m✔\u001B[39m Types\n')
  const { message, printed } = new GitFailure(['commit'], { exitCode: 1, output, errors })
  expect(printed).toBe('✘ Blanks at the end of a line\n  cart.php\n✔ Types')
  expect(message).not.toContain('\u001B')
})

it('explains how to trust a folder that belongs to another user', () => {
  const errors = `fatal: detected dubious ownership in repository at '/mnt/shop'
To add an exception for this directory, call:

\tgit config --global --add safe.directory /mnt/shop
`
  const { sentence } = new GitFailure(['status'], { exitCode: 128, output: Buffer.alloc(0), errors })
  expect(sentence).toContain('run git config --global --add safe.directory /mnt/shop in a terminal')
})

it("replaces Git's hints by our own advice when a push is rejected", () => {
  const errors = `To https://github.com/team/shop.git
 ! [rejected]        main -> main (fetch first)
hint: Updates were rejected because the remote contains work that you do
hint: not have locally.`
  const { message } = new GitFailure(['push'], { exitCode: 1, output: Buffer.alloc(0), errors })
  expect(message).toContain('Sync to get them')
  expect(message).toContain('main -> main')
  expect(message).not.toContain('hint:')
})

it('names the lock file that a killed Git process has left behind', () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-lock-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const lock = join(folder, 'index.lock')
  writeFileSync(lock, '')
  const errors = `fatal: Unable to create '${lock}': File exists.`
  const fail = () => new GitFailure(['add'], { exitCode: 128, output: Buffer.alloc(0), errors })
  expect(fail().code).toBe('git_repository_busy')
  utimesSync(lock, 0, 0)
  expect(fail()).toMatchObject({ code: 'git_locked', sentence: expect.stringContaining(lock) })
})
