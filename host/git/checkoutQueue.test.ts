import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { testFolder, testRepository } from './testRepository.ts'

it('runs changes to one repository one after another, without blocking other repositories', async () => {
  const { path } = testRepository()
  const part = join(path, 'shop')
  mkdirSync(part)
  const steps: string[] = []
  let finish = () => undefined as void
  let first = Promise.resolve()
  await new Promise<void>((begun) => {
    first = inCheckoutQueue(path, async () => {
      begun()
      await new Promise<void>((resolve) => (finish = resolve))
      steps.push('all of it')
    })
  })
  const second = inCheckoutQueue(part, async () => void steps.push('its part'))
  await inCheckoutQueue(testFolder().path, async () => void steps.push('elsewhere'))
  await new Promise((resolve) => setTimeout(resolve, 50))
  finish()
  await Promise.all([first, second])
  expect(steps).toEqual(['elsewhere', 'all of it', 'its part'])
})
