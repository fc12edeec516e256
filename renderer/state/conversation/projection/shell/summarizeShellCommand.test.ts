/*
 * Checks which command lines get a short summary, how that summary reads, and how a line is
 * displayed once its wrappers are removed. Most cases are tables of input and expected text. The
 * positive ones compare a string that joins the summary's kind with its rendered title, so that a
 * wrong kind fails as well as wrong wording. The negative ones matter just as much: they hold
 * lines in which a summary or an unwrapped text would hide something that the command does.
 */
import { describe, expect, it } from 'vitest'
import { commandTitleLabels } from './commandTitleLabels.ts'
import { summarizeParsedCommandActions, type ParsedCommandAction } from './parsedCommandActions.ts'
import { renderCommandTitle } from './renderCommandTitle.ts'
import type { CommandSummary } from './commandSummary.ts'
import { summarizeShellCommand } from './summarizeShellCommand.ts'
import { commandDisplayText } from './unwrapCommand.ts'

/**
 * Passes undefined through, so the same helper also serves the cases without a summary.
 */
const describeSummary = (summary: CommandSummary | undefined) =>
  summary && `${summary.kind} | ${renderCommandTitle(summary.title, commandTitleLabels)}`

describe('the summary of a shell command', () => {
  it.each([
    [`sed -n '5,10p' src/app.ts`, 'view | Read 5-10: src/app.ts'],
    [`bash -lc "sed -n '7p' app.ts"`, 'view | Read 7: app.ts'],
    [`/bin/zsh -lc 'nl -ba src/a.ts | sed -n 5,9p'`, 'view | Read 5-9: src/a.ts'],
    ['head -20 a.ts', 'view | Read 1-20: a.ts'],
    ['head a.ts -n 1', 'view | Read 1: a.ts'],
    ['head -n 5 a.ts b.ts', 'view | Read: a.ts, b.ts'],
    ['tail -n +20 a.ts | head -30', 'view | Read 20-49: a.ts'],
    ['cat docs/a.md 2>/dev/null || true', 'view | Read: a.md'],
    ['cat a.ts lib/b.ts', 'view | Read: a.ts, b.ts'],
    ['type src\\app.ts', 'view | Read: app.ts'],
    ['grep -rn "two words" src | head -20', 'search | Search for “two words” in src'],
    ['grep -e first -e second .', 'search | Search: "first" +1'],
    [`rg -n -g '*.ts' -A 3 needle /home/me/project/src/ui`, 'search | Search for “needle” in src/ui'],
    ['git grep -n needle', 'search | Search: "needle"'],
    [`find . -name '*.ts' -type f -not -path './dist/*'`, 'search | Search: "*.ts"'],
    ['find src -maxdepth 2', 'search | Search: src'],
    ['rg --files src', 'list | List: src'],
    ['ls -la', 'list | List: .'],
    ['npm run lint', 'check | Check: npm run lint'],
    ['CI=1 pnpm run test:unit 2>&1 | tail -5', 'check | Check: CI=1 pnpm run test:unit'],
    ['cd /live && npm run deploy -- --force', 'command | Run: cd /live && npm run deploy -- --force'],
    ['npm run lint:fix', 'command | Run: npm run lint:fix'],
    ['pnpm exec oxfmt src', 'command | Format files'],
    ['yarn add react', 'install | Install packages: yarn add react'],
    ['npm config get registry', 'package | Package settings: npm config get registry'],
    ['git add . && git commit -m "x"', 'git | Run: git add . && git commit -m "x"'],
  ])('for %s is "%s"', (line, title) => {
    expect(describeSummary(summarizeShellCommand(line))).toBe(title)
  })

  it('shortens a long command', () => {
    const summary = summarizeShellCommand(`git log ${'a'.repeat(80)}`)
    // The command has 88 characters. The title keeps the 8 of "git log " and 63 more, and the
    // ellipsis brings it to 72.
    expect(describeSummary(summary)).toBe(`git | Run: git log ${'a'.repeat(63)}…`)
  })

  // Most of these lines write, delete or run something beside the part that looks harmless, so a
  // summary would mislead. Others have no file to name: `sed -n 5,10p -` reads standard input, and
  // the argument of `type node` has no dot or slash that would make it look like a file.
  it.each([
    'grep needle a.txt; rm -rf build',
    'cat $(find . -name x)',
    'cat "`which node`"',
    `cat > app.ts <<'EOF'\nhello\nEOF`,
    'cat a.ts | tee b.ts',
    `cat a.ts | sed -i 's/a/b/' b.ts`,
    'cat a.ts | sort -o b.ts',
    `sed -i -n '5,10p' a.ts`,
    'KEEP="$(rm -rf build)" cat a.ts',
    'find . -name x -delete',
    'git add . && rm -rf build',
    'npm run build && npm publish',
    'sed -n 5,10p -',
    'head -c 100 a.bin | xxd',
    'type node',
    'Get-Content a.ts; Remove-Item b.ts',
  ])('is omitted if the command also does something else: %s', (line) => {
    expect(summarizeShellCommand(line)).toBe(undefined)
  })

  it("links files relative to the command's folder, but no paths with variables or wildcards", () => {
    // The folder comes from the cd that unwrapCommand removes, and it is put before the relative
    // path.
    expect(summarizeShellCommand('cd /code/app && cat src/a.ts')?.path).toEqual({
      path: '/code/app/src/a.ts',
      filePath: true,
    })
    // The path is kept as written, but it isn't marked as a file, because only the shell knows
    // what it expands to.
    expect(summarizeShellCommand('cat "$HOME/a.ts"')?.path).toEqual({ path: '$HOME/a.ts', filePath: false })
    expect(summarizeShellCommand('cat docs/*.md')?.path?.filePath).toBe(false)
  })
})

describe('the summary of a PowerShell command', () => {
  // Both ways to select lines must end up as line numbers that start at 1. Skipping 9 and taking
  // 20 gives 10-29, and the indexes 9..19, which start at 0, give 10-20.
  it.each([
    ['Get-Content src/a.ts | Select-Object -Skip 9 -First 20', 'view | Read 10-29: src/a.ts'],
    [
      `pwsh -NoProfile -Command "Get-Content -Path 'my file.txt' -TotalCount 5"`,
      'view | Read 1-5: my file.txt',
    ],
    [`$dir = 'src'; $file = Join-Path $dir 'a.ts'\nGet-Content $file # all of it`, 'view | Read: a.ts'],
    ['$lines = Get-Content a.ts; $lines[9..19]', 'view | Read 10-20: a.ts'],
    ['(gc a.ts)[0..4]', 'view | Read 1-5: a.ts'],
    ['Get-Content a.ts; Get-Content lib/b.ts', 'view | Read: a.ts, b.ts'],
  ])('for %s is "%s"', (script, title) => {
    expect(describeSummary(summarizeShellCommand(script))).toBe(title)
  })

  // The first column only completes the test's name.
  it.each([
    ['the path of the file is unknown', `Get-Content (Join-Path $unknown 'a.ts')`],
    ['the command also does something else', 'Get-Content a.ts | ForEach-Object { Remove-Item $_ }'],
  ])('is omitted if %s', (_case, script) => {
    expect(describeSummary(summarizeShellCommand(script))).toBeUndefined()
  })
})

// These actions arrive already parsed, so no shell syntax is involved. A blank query falls back to
// the path, and a single unknown action drops the summary of the whole command, even next to a
// known read.
it.each<[string, ParsedCommandAction[], string | undefined]>([
  ['a read of one file', [{ kind: 'read', path: 'src/a.ts' }], 'view | Read: a.ts'],
  [
    'a read of two files',
    [
      { kind: 'read', name: 'a.ts' },
      { kind: 'read', path: 'b.ts' },
    ],
    'view | Read: a.ts, b.ts',
  ],
  [
    'a directory listing and a search',
    [{ kind: 'list' }, { kind: 'search', query: 'x' }],
    'search | List: .',
  ],
  ['a search without a query', [{ kind: 'search', query: ' ', path: 'src' }], 'search | Search: src'],
  ['an unknown action, which has no summary', [{ kind: 'read', path: 'a' }, { kind: 'deploy' }], undefined],
])('summarizes the actions that an agent reports for its command: %s', (_name, actions, title) => {
  expect(describeSummary(summarizeParsedCommandActions(actions))).toBe(title)
})

// Successive cd commands add up, so "/my code" and then api become '/my code/api', quoted because
// of the space. The folder stays visible, as rm does something else in each one. Assignments such
// as FORCE=1 stay too.
it.each([
  ['bash -lc "cd /code && FORCE=1 npm test 2>&1"', 'cd /code && FORCE=1 npm test'],
  ['cd "/my code"; cd api && set -euo pipefail; rm -rf data', "cd '/my code/api' && rm -rf data"],
  [`sh -c 'echo "a b"'`, 'echo "a b"'],
  ['cmd /c "dir /b"', 'dir /b'],
])('displays the command %s without harmless wrappers: %s', (line, text) => {
  expect(commandDisplayText(line)).toBe(text)
})

// Unwrapping these would lose something: an assignment, the value of "$1", a redirect, a startup
// file or a working directory. A lone `cd src` stays because a cd is only removed if a command
// follows it.
it.each([
  'export FORCE=1 && make',
  `FORCE=1 bash -c 'make'`,
  `bash -c 'rm -rf "$1"' _ /home`,
  `bash -c 'echo hi' > ~/.profile`,
  `bash --rcfile evil.sh -c 'ls'`,
  'pwsh -WorkingDirectory D:\\ -Command "del x"',
  'cd src',
])('displays all of the command %s', (line) => {
  expect(commandDisplayText(line)).toBe(line)
})

it('displays a blank command as "(command)"', () => {
  expect(commandDisplayText('  ')).toBe('(command)')
})
