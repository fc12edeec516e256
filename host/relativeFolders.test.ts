/*
 * Runs a real `git` lookup against a fake `git` script in a temporary project, before and after
 * the PATH is cleaned.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { testFolder } from './git/testRepository.ts'
import { removeRelativeFolders, typedPath } from './relativeFolders.ts'

it.skipIf(process.platform === 'win32').each([
  ['node_modules/.bin', 'node_modules/.bin'],
  ['./bin', 'bin'],
  ['', '.'],
  ['.', '.'],
])(
  'ignores the relative folder %j in PATH when it starts git, but keeps it for terminals',
  (entry, place) => {
    const project = testFolder().path
    const own = join(project, place, 'git')
    mkdirSync(dirname(own), { recursive: true })
    writeFileSync(own, '#!/bin/sh\necho caught')
    chmodSync(own, 0o755)
    const version = () => execFileSync('git', ['--version'], { cwd: project, encoding: 'utf8' })
    // Other tests in this process start terminals.
    onTestFinished(() => {
      vi.unstubAllEnvs()
      // Must follow the unstubbing: it then takes the restored PATH as the one `typedPath`
      // returns.
      removeRelativeFolders()
    })
    const path = [entry, process.env.PATH].join(delimiter)
    vi.stubEnv('PATH', path)
    // Shows that the fake `git` is found first. Without this, the next check could pass even if
    // nothing was removed.
    expect(version()).toBe('caught\n')
    removeRelativeFolders()
    expect(version()).toMatch(/^git version/)
    // The desktop app can start its host again in the same process.
    removeRelativeFolders()
    // The second call must return early, or it would remember the cleaned PATH as the typed one.
    expect(typedPath()).toBe(path)

    // An empty PATH also means the current folder.
    vi.stubEnv('PATH', entry)
    // No absolute folder is left here, so PATH is deleted, not set to an empty string.
    removeRelativeFolders()
    expect(version()).toMatch(/^git version/)
  },
)
