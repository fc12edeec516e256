import { useMemo } from 'react'
import { Block, type BlockProps } from 'streamdown'
import { FallbackBoundary } from '../../../frame/controls/FallbackBoundary.tsx'
import { memo } from '../../../frame/text/memo.ts'
import { ChunkedPlainText } from '../ChunkedPlainText.tsx'
import { CodeFrame } from '../CodeFrame.tsx'
import { readCodeBlock } from '../text/readCodeBlock.ts'

/**
 * The parser reads a block that grows anew with each of its words, letter by letter. The longest are code, where it has
 * nothing to find: hundreds of lines took it longer than a frame.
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
