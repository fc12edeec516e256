import { useEffect, useState } from 'react'
import { MarkdownOrPlainText } from './MarkdownOrPlainText.tsx'
import { isLongPlainText } from './text/plainText.ts'
import { useStreamingReveal } from './useStreamingReveal.ts'

type Props = {
  text: string
  isStreaming: boolean
  /**
   * If set, a new text appears gradually from its first letter. This happens only once for each key, so a row
   * that is rendered again shows the whole text immediately.
   */
  initialRevealKey?: string
}

const MAX_REVEALED_KEYS = 500
const revealedKeys = new Set<string>()

export function StreamingMarkdownText({ text, isStreaming, initialRevealKey: key }: Props) {
  const [initialText] = useState(isStreaming && key && !revealedKeys.has(key) ? '' : text)
  const isPlain = isLongPlainText(text)
  const shown = useStreamingReveal(text, isStreaming, isPlain ? 1000 : 1000 / 60, initialText)
  const hasBegun = shown !== ''
  useEffect(() => {
    if (!key || !hasBegun) return
    revealedKeys.add(key)
    if (revealedKeys.size > MAX_REVEALED_KEYS) revealedKeys.delete(revealedKeys.values().next().value!)
  }, [key, hasBegun])
  return <MarkdownOrPlainText text={shown} plainText={isPlain} isGrowing={isStreaming} />
}
