import { useMemo } from 'react'
import { Block, type BlockProps } from 'streamdown'
import { memo } from '../../../frame/text/memo.ts'
import { CodeFrame } from '../CodeFrame.tsx'
import { readCodeBlock } from '../text/readCodeBlock.ts'

/**
 * The parser reads a block that grows anew with each of its words, letter by letter. The longest are code, where it has
 * nothing to find: hundreds of lines took it longer than a frame.
 */
export function MessageBlock(props: BlockProps) {
  const code = useMemo(() => readCodeBlock(props.content), [props.content])
  return code ? <StillCode {...code} /> : <Block {...props} />
}

const StillCode = memo(CodeFrame)
