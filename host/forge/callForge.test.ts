import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import * as z from 'zod'
import { testFolder } from '../git/testRepository.ts'
import { callForge } from './callForge.ts'

it.each([
  [200, { errors: [{ type: 'RATE_LIMIT', message: 'API rate limit already exceeded for user ID 7.' }] }],
  [403, { message: 'You have exceeded a secondary rate limit. Please wait a few minutes.' }],
])('detects a rate limit from a %i response without rate limit headers', async (status, body) => {
  const program = join(testFolder().path, 'gh')
  const answer = `HTTP/2.0 ${status} -\\r\\n\\r\\n%s`
  writeFileSync(program, `#!/bin/sh\nprintf '${answer}' '${JSON.stringify(body)}'\nexit 1\n`, { mode: 0o755 })
  await expect(callForge(program, {}).query('query', {}, z.unknown())).rejects.toMatchObject({
    code: 'forge_rate_limited',
  })
})
