import { expect, it } from 'vitest'
import { runKeyedAction, usePendingActionsStore } from './keyedActions.ts'

const isPending = (key: string) => usePendingActionsStore.getState().pending[key] === true

it('runs an action only once if it is requested again while it runs', async () => {
  let finish = (_result: string) => {}
  const first = runKeyedAction('close', () => new Promise<string>((resolve) => (finish = resolve)))
  const second = runKeyedAction('close', () => 'never run')
  expect(second).toBe(first)
  finish('closed')
  await expect(second).resolves.toBe('closed')
  expect(isPending('close')).toBe(false)
})

it('runs queued actions one by one, even after one has failed', async () => {
  const steps: string[] = []
  const changes: boolean[] = []
  const stop = usePendingActionsStore.subscribe(() => changes.push(isPending('remove')))
  const run = (name: string, fails = false) =>
    runKeyedAction(
      'remove',
      async () => {
        steps.push(`${name} starts`)
        await Promise.resolve()
        steps.push(`${name} ends`)
        if (fails) throw new Error(name)
        return name
      },
      { queue: true },
    )
  const runs = await Promise.allSettled([run('a', true), run('b'), run('c')])
  stop()
  expect(runs.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled'])
  expect(steps).toEqual(['a starts', 'a ends', 'b starts', 'b ends', 'c starts', 'c ends'])
  expect(changes).toEqual([true, false])
})

it('no longer counts an action as running after it has failed immediately', async () => {
  const run = runKeyedAction('print', () => {
    throw new Error('no printer')
  })
  await expect(run).rejects.toThrow('no printer')
  expect(isPending('print')).toBe(false)
})
