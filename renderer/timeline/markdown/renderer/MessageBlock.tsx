import { useMemo } from 'react'
import { Block, type BlockProps } from 'streamdown'
import { FallbackBoundary } from '../../../frame/controls/FallbackBoundary.tsx'
import { memo } from '../../../frame/text/memo.ts'
import { ChunkedPlainText } from '../ChunkedPlainText.tsx'
import { CodeFrame } from '../CodeFrame.tsx'
import { readCodeBlock } from '../text/readCodeBlock.ts'

/**
 * Renders code without the parser. The parser reads a growing block again with each new word, letter by
 * letter. The longest blocks are code, where it finds nothing: for hundreds of lines, that took longer than a
 * frame.
 */
export function MessageBlock(props: BlockProps) {
  const code = useMemo(() => readCodeBlock(props.content), [props.content])
  if (code) return <StillCode {...code} />
  return (
    <FallbackBoundary resetKey={props.content} fallback={<ChunkedPlainText text={props.content} />}>
      <Block {...props} />
    </FallbackBoundary>
  )
}

const StillCode = memo(CodeFrame)
