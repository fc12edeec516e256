import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import * as z from 'zod'

/**
 * The format of the file of secrets when it is encrypted with a key from the system's key store. Earlier
 * versions of the host can't read such a file, and don't change it.
 */
export const SealedSchema = z.object({
  version: z.literal(2),
  /** The name of the key in the system's key store. */
  keyName: z.string(),
  iv: z.base64(),
  tag: z.base64(),
  data: z.base64(),
})
export type Sealed = z.infer<typeof SealedSchema>
export type Key = { name: string; value: string }

export const newKey = (): Key => ({
  name: `secrets-${randomBytes(8).toString('hex')}`,
  value: randomBytes(32).toString('base64'),
})

export function seal(text: string, { name, value }: Key): Sealed {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', Buffer.from(value, 'base64'), iv)
  const data = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]).toString('base64')
  return {
    version: 2,
    keyName: name,
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    data,
  }
}

/** Throws if the key is wrong, or if the file was changed. */
export function unseal({ iv, tag, data }: Sealed, { value }: Key): string {
  const decipher = createDecipheriv('aes-256-gcm', Buffer.from(value, 'base64'), Buffer.from(iv, 'base64'), {
    authTagLength: 16,
  })
  decipher.setAuthTag(Buffer.from(tag, 'base64'))
  return Buffer.concat([decipher.update(Buffer.from(data, 'base64')), decipher.final()]).toString('utf8')
}
