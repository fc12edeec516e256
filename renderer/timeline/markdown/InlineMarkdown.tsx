import { type InlinePart, splitInlineMarks } from './text/inlineMarks.ts'

/** A line of an agent's, as it is meant. Light enough for buttons and lists. */
export function InlineMarkdown({ text }: { text: string }) {
  return drawParts(splitInlineMarks(text))
}

function drawParts(parts: readonly InlinePart[]) {
  return parts.map((part, index) => {
    if (typeof part === 'string') return part
    const { mark: Mark, parts: content } = part
    const look = {
      code: 'rounded-sm bg-current/10 px-[0.35em] py-[0.1em] font-mono text-[0.875em]',
      strong: 'font-semibold',
      em: '',
    }[Mark]
    return (
      <Mark key={index} className={look}>
        {drawParts(content)}
      </Mark>
    )
  })
}
