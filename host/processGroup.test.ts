/*
 * Runs real child processes to check that ending a group reaches what its shell left behind, and
 * that vanished or unstarted programs keep nothing registered.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, it, vi } from 'vitest'
import { endGroup, endWithHost, OWN_GROUP } from './processGroup.ts'

it.runIf(process.platform !== 'win32')(
  'ends the processes that a program left running, but not a new process with the same id',
  async () => {
    const [left, gone] = ['sleep 60 & exit', 'exit'].map((script) => spawn('sh', ['-c', script], OWN_GROUP))
    const children = [left!, gone!]
    children.forEach(endWithHost)
    await Promise.all(children.map((child) => once(child, 'exit')))
    const kill = vi.spyOn(process, 'kill')
    children.forEach(endGroup)
    // The second shell's group was empty at its exit and was forgotten. The `sleep` keeps the
    // first group alive, and the negative id signals that group.
    expect(kill.mock.calls).toEqual([[-left!.pid!, 'SIGKILL']])
    kill.mockRestore()
  },
)

it('removes its exit listener for a program that could not start', async () => {
  const listeners = process.listenerCount('exit')
  const child = spawn('/missing', OWN_GROUP)
  endWithHost(child)
  await once(child, 'error')
  expect(process.listenerCount('exit')).toBe(listeners)
})
