/*
 * Checks which title the user sees when a command's outcome is unknown: the general warning if no
 * usable answer came back, or else the error's own message. Two cases share status 502, so the
 * status alone can't decide.
 */
import { expect, it } from 'vitest'
import { attachToastQueue } from '../../../frame/toast/toast.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { reportCommandFailure } from './reportCommandFailure.ts'

const BROKEN = expect.stringContaining('The connection was lost')
/**
 * Sends each case down the path for uncertain outcomes, in the last one through `cause`.
 */
const open = { requestMayHaveCommitted: true }

it.each<[string, Error, unknown]>([
  ['a lost response', new RemoteRequestError('fetch failed', 0, 'network', open), BROKEN],
  [
    "a gateway's error page",
    new RemoteRequestError('Remote request failed.', 502, 'request_failed', open),
    BROKEN,
  ],
  [
    'an error in the host',
    new RemoteRequestError('Its log says more.', 500, 'internal_error', open),
    'Its log says more.',
  ],
  [
    'an error of the agent that the host passes on',
    new Error('Not started.', {
      cause: new RemoteRequestError('Its disk is slow.', 502, 'agent_failed', open),
    }),
    'Not started.',
  ],
])('reports %s as $2', (_name, error, title) => {
  const titles: unknown[] = []
  attachToastQueue({ add: ({ content }) => String(titles.push(content.title)), close: () => undefined })
  reportCommandFailure(error)
  // Comparing the whole list also catches a second toast.
  expect(titles).toEqual([title])
})
