/*
 * Uploads a request body, names it in a request that gets refused, and checks that the host's data
 * folder no longer holds it.
 */
import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { HEADERS } from '../../renderer/contracts/wire/names.ts'
import { startTestHost } from '../testing/startTestHost.ts'

it('deletes an uploaded request body once the request was answered, even if it was refused', async () => {
  const { client, dataDir, stop } = await startTestHost()
  onTestFinished(stop)
  const id = randomUUID()
  const body = { prompt: 'Secret', config: { model: 'quick' } }
  // An offset of 0 with the full size sends the body as a single piece. Counting characters gives
  // the bytes here, as the text is plain ASCII.
  const place = new URLSearchParams({ upload: id, offset: '0', size: String(JSON.stringify(body).length) })
  await client.post(`/api/request-body?${place}`, body)
  const uploads = () =>
    readdirSync(join(dataDir, 'request-bodies'), { recursive: true }).filter((name) =>
      String(name).endsWith('.json'),
    )
  // Without this check, the empty list at the end would also pass if nothing had been stored.
  expect(uploads()).toHaveLength(1)
  const headers = { [HEADERS.uploadedBody]: id }
  await expect(client.post('/api/threads/none/send', {}, { headers })).rejects.toMatchObject({ status: 404 })
  expect(uploads()).toEqual([])
})
