/** notBuilt: plain, until there is a highlighter. */
export function CodeBlock({ text, className }: { text: string; lang: string; className?: string }) {
  return <pre className={className}>{text}</pre>
}
