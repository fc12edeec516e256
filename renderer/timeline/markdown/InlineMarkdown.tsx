import type { ReactNode } from 'react'
import { type InlinePart, splitInlineMarks } from './text/inlineMarks.ts'

type Props = {
  text: string
  /** Shows asterisks as they are, for example in the pattern of a permission. */
  keepsStars?: boolean
}

/** Renders the inline Markdown of an agent's short text. Light enough for buttons and lists. */
export function InlineMarkdown({ text, keepsStars = false }: Props) {
  return drawParts(splitInlineMarks(text), keepsStars)
}

function drawParts(parts: readonly InlinePart[], keepsStars: boolean): ReactNode[] {
  return parts.map((part, index) => {
    if (typeof part === 'string') return part
    const { mark: Mark, parts: content } = part
    if (keepsStars && Mark !== 'code') {
      const stars = Mark === 'strong' ? '**' : '*'
      return [stars, ...drawParts(content, keepsStars), stars]
    }
    const look = {
      code: 'rounded-sm bg-current/10 px-[0.35em] py-[0.1em] font-mono text-[0.875em]',
      strong: 'font-semibold',
      em: '',
    }[Mark]
    return (
      <Mark key={index} className={look}>
        {drawParts(content, keepsStars)}
      </Mark>
    )
  })
}
