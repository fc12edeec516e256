import { useMemo } from 'react'
import { Block, type BlockProps } from 'streamdown'
import { FallbackBoundary } from '../../../frame/controls/FallbackBoundary.tsx'
import { memo } from '../../../frame/text/memo.ts'
import { ChunkedPlainText } from '../ChunkedPlainText.tsx'
import { CodeFrame } from '../CodeFrame.tsx'
import { readCodeBlock } from '../text/readCodeBlock.ts'

/**
 * Renders code blocks without the Markdown parser, which reads a growing block again from its start with each
 * new word. Code blocks are often long: with hundreds of lines, parsing took longer than a frame.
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
