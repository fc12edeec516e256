/*
 * Checks that an image's name is percent-decoded only while its path is a temporary one: `%C3%A4`
 * becomes `ä`, but a stored file keeps its literal `%20`.
 */
import { expect, it } from 'vitest'
import { segmentsToMessageContent } from '../../../runtime/values/segments.ts'
import { userMessageAttachments } from './userMessageAttachments.ts'

it.each([
  ['is still being sent', 'quorvane-draft-asset:7/Geb%C3%A4ck%20(1).jpg', 'Gebäck (1).jpg'],
  ['is stored on the host', '/home/robin/50%20off.jpg', '50%20off.jpg'],
])('shows the file name of an image that %s', (_where, path, name) => {
  const content = segmentsToMessageContent('', [{ kind: 'attachment', path }])
  expect(userMessageAttachments(content)).toMatchObject([{ name }])
})
