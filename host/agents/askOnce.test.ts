import { expect, it } from 'vitest'
import { script } from '../testing/driveThread.ts'
import type { ScriptStep } from './practice/script.ts'
import { askOnce } from './askOnce.ts'
import { practiceAgent } from './practiceAgent.ts'

it.each<[ScriptStep, string]>([
  [{ fail: 'The model is on holiday.' }, 'The model is on holiday.'],
  [{ crash: 3 }, 'Practice agent ended unexpectedly (exit code 3).'],
])('tells whoever asked why there is no answer: %j', async (step, message) => {
  const errand = {
    definition: { ...practiceAgent(), withoutTools: {} },
    config: { model: 'quick' },
    prompt: script(step),
    appVersion: '0',
    signal: new AbortController().signal,
  }
  await expect(askOnce(errand)).rejects.toMatchObject({ name: 'HostError', message })
})
