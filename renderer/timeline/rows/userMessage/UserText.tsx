/*
 * Renders the segments of a user's message as lines, code fences and chips. `layOutMessage` does
 * the parsing, and `Block` and `Piece` turn its result into elements without interpreting the text
 * again, apart from finding links in plain text. A single very long text skips these elements and
 * goes to `MarkdownOrPlainText`.
 */
import { useMemo } from 'react'
import { CodeFrame } from '../../markdown/CodeFrame.tsx'
import { LinkChip } from '../../markdown/LinkChip.tsx'
import { MarkdownOrPlainText } from '../../markdown/MarkdownOrPlainText.tsx'
import { PlainTextWithLinks } from '../../markdown/PlainTextWithLinks.tsx'
import { WINDOWED_TEXT_THRESHOLD } from '../../markdown/text/plainText.ts'
import { MessageChip } from './InlineUserContent.tsx'
import { layOutMessage, type MessageBlock, type MessagePiece } from './layOutMessage.ts'
import type { PromptChipSegment } from './promptChips.ts'

type Props = {
  segments: readonly PromptChipSegment[]
  /** Whether `segments` contains only the beginning of a longer text. */
  isCut?: boolean
}

/** The text of a user's message, line by line. */
export function UserText({ segments, isCut }: Props) {
  // The layout is reused as long as `segments` is the same array. The hook has to stay above the
  // early return, so that the order of hooks doesn't depend on the length of the text.
  const blocks = useMemo(() => layOutMessage(segments, isCut), [segments, isCut])
  const [first] = segments
  // Applies only to one segment without a chip, because the component used here takes a plain
  // string and couldn't show chips.
  if (segments.length === 1 && first && !first.chip && first.text.length > WINDOWED_TEXT_THRESHOLD)
    return <MarkdownOrPlainText text={first.text} plainText />
  return (
    <div className="quorvane-prose quorvane-user-text">
      {blocks.map((block, index) => (
        <Block key={index} block={block} />
      ))}
    </div>
  )
}

function Block({ block }: { block: MessageBlock }) {
  if (block.kind === 'fence') return <CodeFrame text={block.text} lang={block.lang} />
  const { pieces, hang } = block
  // A line without pieces is an empty line. An empty `div` would have no height, so the gap
  // between paragraphs would vanish.
  if (pieces.length === 0) return <br />
  // The padding moves the whole item in and the negative indent moves its first line back. For "-
  // fix", `hang` is 2: the dash stays at the edge, and wrapped lines start 2ch further in, below
  // the "f".
  return (
    <div
      dir="auto"
      style={hang > 0 ? { paddingInlineStart: `${hang}ch`, textIndent: `-${hang}ch` } : undefined}
    >
      {pieces.map((piece, index) => (
        <Piece key={index} piece={piece} />
      ))}
    </div>
  )
}

function Piece({ piece }: { piece: MessagePiece }) {
  switch (piece.kind) {
    case 'text':
      return <PlainTextWithLinks text={piece.text} />
    case 'strong':
      return <strong>{piece.text}</strong>
    case 'code':
      return <code>{piece.text}</code>
    case 'link':
      return <LinkChip href={piece.href}>{piece.text}</LinkChip>
    case 'chip':
      // Show a review comment on separate lines, because the text after it isn't part of the comment.
      if (piece.chip.kind === 'diff_comment') {
        return (
          <span className="block">
            <MessageChip chip={piece.chip} /> {piece.chip.block.body}
          </span>
        )
      }
      // A command's following text has lost its leading space, so one is added here.
      return (
        <>
          <MessageChip chip={piece.chip} />
          {piece.chip.kind === 'command' && ' '}
        </>
      )
  }
}
