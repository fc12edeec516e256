/** Paragraphs, `code` and **bold**. A judge has read what others wrote, so nothing else of its text is interpreted. */
export function JudgeRichText({ text }: { text: string }) {
  return (
    <div className="space-y-2 wrap-anywhere whitespace-pre-line">
      {text.split(/(?:\r?\n){2,}/).map((paragraph, index) => (
        <p key={index}>{paragraph.split(/(`[^`\n]+`|\*\*[^*\n]+\*\*)/).map(renderSpan)}</p>
      ))}
    </div>
  )
}

/** Splitting puts what matched at the odd places. */
function renderSpan(span: string, index: number) {
  if (index % 2 === 0) return span
  return span.startsWith('`') ? (
    <code key={index} className="rounded-sm bg-default-soft px-1 font-mono text-xs">
      {span.slice(1, -1)}
    </code>
  ) : (
    <strong key={index} className="font-semibold">
      {span.slice(2, -2)}
    </strong>
  )
}
