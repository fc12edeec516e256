/*
 * Checks how binding and unbinding a host affects the images that one path yields. The fake host
 * records its requests, so the test sees when bytes are fetched again rather than taken from a
 * cache.
 */
import { expect, it } from 'vitest'
import { getManagedImageReadiness, setManagedImageReadinessHost } from './managedImageReadiness.ts'

it('loads images again after the back end was restarted or replaced', async () => {
  const requests: string[] = []
  const host = {
    client: {
      fetchTicketedImageBytes: async (path: string) => {
        requests.push(path)
        return { bytes: new Uint8Array([1]), contentType: 'image/png' }
      },
    },
  }
  const show = async () => {
    const readiness = getManagedImageReadiness()?.readiness
    await new Promise<void>((resolve) => {
      readiness?.subscribePath('/tmp/a b.png', resolve)
      readiness?.requestPath('/tmp/a b.png')
    })
    return readiness?.resolvePath('/tmp/a b.png')
  }
  setManagedImageReadinessHost(host)
  const first = getManagedImageReadiness()
  expect(await show()).toMatch(/^blob:/)
  // Binding the same host again returns early, so the snapshot object keeps its identity.
  setManagedImageReadinessHost(host)
  expect(getManagedImageReadiness()).toBe(first)

  // Unbinding disposes the cache, so binding the same host object afterwards starts with an empty
  // one and requests the path a second time.
  setManagedImageReadinessHost(undefined)
  expect(getManagedImageReadiness()).toBeUndefined()
  expect(first?.readiness.resolvePath('/tmp/a b.png')).toBe('')
  setManagedImageReadinessHost(host)
  expect(await show()).toMatch(/^blob:/)
  expect(requests).toEqual([
    '/api/files/image?path=%2Ftmp%2Fa+b.png',
    '/api/files/image?path=%2Ftmp%2Fa+b.png',
  ])
  setManagedImageReadinessHost(undefined)
})
