/*
 * Splits an error message that is too long for a toast's title. The title becomes the label before
 * the first colon, or else the first line that isn't blank, cut if necessary. The body for the
 * description is then either what follows the label or the whole text.
 */
import type { ReactNode } from 'react'
import { t } from '../text/t.ts'
import type { ToastVariant } from './toast.ts'

const LONG_MESSAGE_LENGTH = 160
const LONG_MESSAGE_LINES = 4
const LABEL_LENGTH = 80
const TITLE_CUT = 140

interface ToastTexts {
  title: ReactNode
  description?: ReactNode
}

/** Turns a long error message into a short title, with the rest as its description. */
export function foldLongDangerToast(
  variant: ToastVariant,
  title: ReactNode,
  description?: ReactNode,
): ToastTexts {
  if (variant !== 'danger' || typeof title !== 'string') return { title, description }
  const text = title.trim()
  const lines = text.split(/\r?\n/)
  if (text.length <= LONG_MESSAGE_LENGTH && lines.length <= LONG_MESSAGE_LINES) return { title, description }

  const shortTitle = titleOf(lines)
  const rest = text.slice(shortTitle.length)
  // Only a label is removed from the body: `Push failed: rejected` leaves `rejected`. After a cut
  // title or a plain first line, the body repeats the title's words.
  const hasLabel = shortTitle.length <= LABEL_LENGTH && text.startsWith(shortTitle) && rest.startsWith(':')
  const body = hasLabel ? rest.slice(1).trimStart() : text
  return { title: shortTitle, description: joinDescription(description, body) }
}

function titleOf(lines: string[]): string {
  const first = lines.find((line) => line.trim())?.trim()
  if (first === undefined) return t('Error')
  // The colon needs whitespace after it, so `src/a.ts:12` isn't split.
  const label = /^([^:\r\n]{1,80}):\s/.exec(first)?.[1]
  if (label !== undefined) return label.trim()
  // 139 characters and the ellipsis make 140.
  return first.length <= TITLE_CUT ? first : `${first.slice(0, TITLE_CUT - 1).trimEnd()}…`
}

function joinDescription(description: ReactNode, body: string): ReactNode {
  if (description === undefined || description === null) return body
  if (typeof description !== 'string' || !description.trim()) return description
  if (description.includes(body) || body.includes(description)) return description
  return `${description}\n\n${body}`
}
