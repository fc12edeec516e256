import { expect, it } from 'vitest'
import { resolveCmdShim } from './resolveCmdShim.ts'

it.each([
  [
    `"%_prog%"  "%dp0%\\node_modules\\@anthropic-ai\\claude-code\\cli.js" %*`,
    'node_modules\\@anthropic-ai\\claude-code\\cli.js',
  ],
  [
    `"%dp0%\\node_modules\\@anthropic-ai\\claude-code\\bin\\claude.exe"   %*`,
    'node_modules\\@anthropic-ai\\claude-code\\bin\\claude.exe',
  ],
  ['@claude-wrapper %*', 'claude.cmd'],
])('finds the program that an npm .cmd file starts: %s', (line, program) => {
  const lines = ['@ECHO off', 'SET dp0=%~dp0', `endLocal & goto #_undefined_# 2>NUL || ${line}`]
  expect(resolveCmdShim('C:\\npm\\claude.cmd', () => lines.join('\r\n'))).toBe(`C:\\npm\\${program}`)
})
