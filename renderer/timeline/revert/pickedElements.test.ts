import { expect, it } from 'vitest'
import { pickedElementSegments } from '../../composer/attachments/pickedElementSegments.ts'
import { segmentsToMessageContent } from '../../runtime/values/segments.ts'
import { attachmentSegments } from '../../state/drafts/draftAttachments.ts'
import { findResendCandidate } from '../../thread-pane/compose/findResendCandidate.ts'
import { buildDraftFromUserContent } from './buildDraftFromUserContent.ts'

it('restores an element of a web page, with its screenshot, when its message is reverted', () => {
  const picked = { selector: '#go', sourceUrl: 'http://a.dev/', name: 'pick.png', mimeType: 'image/png' }
  const attachments = [{ id: '1', path: '/tmp/pick.png', isImage: true, ...picked }]
  const typed = { kind: 'text' as const, content: 'Make it red' }
  const segments = [...attachmentSegments(attachments), ...pickedElementSegments(attachments, 'gui'), typed]
  const content = segmentsToMessageContent('', segments)
  expect(buildDraftFromUserContent(content, [])).toMatchObject({ segments: [typed], attachments: [picked] })

  const sent = {
    id: 'm',
    type: 'user_message',
    state: 'completed' as const,
    payload: { content },
    streams: {},
  }
  expect(findResendCandidate(['m'], { m: sent })).toMatchObject({ kind: 'resend', segments })
})
