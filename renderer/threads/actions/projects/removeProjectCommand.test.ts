import type { ReactElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { afterEach, expect, it, vi } from 'vitest'
import { useAskedQuestion } from '../../../frame/controls/askToConfirm.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { testProject } from '../../../state/app/testStore.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { hostGone, startFakeHost, stopFakeHosts } from '../testActions.ts'
import { removeProjectCommand } from './removeProjectCommand.tsx'

afterEach(() => {
  remoteServers.setState({ servers: [] })
  vi.useRealTimers()
  stopFakeHosts()
})

const listOf = (...programs: string[]) => ({
  programs: programs.map((program) => ({ shellId: program, program })),
})

it.each([
  ['names the programs that would end', () => listOf('vite', 'redis'), /vite.*redis/],
  ['names the machine, as the project may be on others, too', () => listOf(), /Machine: Local/],
  [
    "warns about running programs in general if the host doesn't answer in time",
    () => new Promise(() => {}),
    /If a program is still running/,
  ],
  [
    "warns about running programs in general if the host can't be reached",
    hostGone,
    /If a program is still running/,
  ],
])('the question before removing a project %s', async (_what, listShellPrograms, expected) => {
  vi.useFakeTimers()
  remoteServers.setState({ servers: [{ desktopId: 'attic', label: 'attic' } as RemoteServer] })
  const work = { working: [], waiting: [], schedules: [] }
  startFakeHost({ listWorkOfProject: () => work, listShellPrograms })
  const removal = removeProjectCommand(testProject('p1'))
  await vi.advanceTimersByTimeAsync(5000)
  const { asked } = useAskedQuestion.getState()
  expect(renderToStaticMarkup(asked?.question.body as ReactElement)).toMatch(expected)
  asked?.answer(false)
  await removal
})
