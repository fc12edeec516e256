/*
 * Renders the Markdown of a message that may still be growing. The text first goes through the
 * context's formatter, if there is one. Plain text then becomes a single paragraph without the
 * parser, while other text is repaired, gets its media links rewritten and goes to Streamdown,
 * with plugins chosen by the message's project.
 */
import { useMemo } from 'react'
import { Streamdown } from 'streamdown'
import type { PluggableList } from 'unified'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import { useTextMemo } from '../../frame/text/memo.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
import { matchProjectPathRef, readPathCandidate } from '../projectPathRef.ts'
import { mentionedFilesLocation, useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { rewriteMarkdownMediaLinks } from '../media/localMediaUrls.ts'
import { markdownUrlTransform, messageHtmlPlugins } from './renderer/htmlPlugins.ts'
import { MessageBlock } from './renderer/MessageBlock.tsx'
import { MARKDOWN_ELEMENT_OVERRIDES } from './renderer/messageElements.tsx'
import { splitMarkdownBlocks } from './renderer/splitMarkdownBlocks.ts'
import { linkifyPathRefs, MESSAGE_SYNTAX } from './renderer/syntaxPlugins.ts'
import { completeGrowingBlock } from './text/completeGrowingBlock.ts'
import { isPlainParagraphText } from './text/plainText.ts'
import { repairDoubleBacktickFences, repairLinksToFiles, repairTableRows } from './text/repairs.ts'

const PROSE = 'quorvane-prose xv-chat-markdown'

/**
 * The syntax for messages in a project. Everything that looks like a path becomes a link, because the
 * project's host can check whether the file exists.
 */
const projectSyntax = (folder: string) =>
  [...MESSAGE_SYNTAX, [linkifyPathRefs, { parsePathRef: readPathCandidate, folder }]] as PluggableList
/**
 * Needs no folder, so one list, built once, serves all messages without a project folder.
 */
const PLAIN_SYNTAX = [
  ...MESSAGE_SYNTAX,
  [linkifyPathRefs, { parsePathRef: (text: string) => matchProjectPathRef(text) }],
] as PluggableList

/**
 * Imports the parser and the typesetter for formulas, which are large. So use `MarkdownOrPlainText`, which
 * loads this component when it is needed.
 */
export function ItemMarkdownInner({
  text: written,
  isGrowing = false,
}: {
  text: string
  isGrowing?: boolean
}) {
  const context = useItemMarkdownContext() ?? {}
  const { formatTranscriptMarkdown, projectLocation, markdownImageRoots: extraRoots } = context
  const location = context.mediaLocation ?? projectLocation
  const projectRoot = context.markdownImageRoot ?? (location && projectLocationPath(location))

  const fileLocation = mentionedFilesLocation(context)
  const folder = fileLocation && projectLocationPath(fileLocation)
  // `projectSyntax` builds a new array on each call, so without the memo Streamdown would get a
  // new plugin list with every render.
  const syntax = useMemo(() => (folder === undefined ? PLAIN_SYNTAX : projectSyntax(folder)), [folder])

  const html = useMemo(() => messageHtmlPlugins({ projectRoot, extraRoots }), [projectRoot, extraRoots])

  // The renderer caches its output for each text. So create a new renderer when the app's language changes.
  const locale = useActiveLocale()
  const { text, isPlain } = useTextMemo(() => {
    const formatted = formatTranscriptMarkdown?.(written) ?? written
    // Tested after formatting, because the formatted text is what gets shown, and before the
    // repairs, which plain text skips.
    if (isPlainParagraphText(formatted)) return { text: formatted.trimEnd(), isPlain: true }
    // Runs from the inside out: fences first, then table rows, then links, each working on the
    // result of the one before.
    const repaired = repairLinksToFiles(repairTableRows(repairDoubleBacktickFences(formatted)))
    return { text: rewriteMarkdownMediaLinks(repaired, { projectRoot, extraRoots }), isPlain: false }
  }, [written, formatTranscriptMarkdown, projectRoot, extraRoots])

  // Must stay below all hooks. A growing message can turn from plain text into Markdown between
  // two renders, and React needs the same hooks each time.
  if (isPlain) {
    return (
      <div className={PROSE}>
        <p dir="auto">{text}</p>
      </div>
    )
  }
  return (
    <Streamdown
      key={locale}
      className={PROSE}
      remarkPlugins={syntax}
      rehypePlugins={html}
      components={MARKDOWN_ELEMENT_OVERRIDES}
      urlTransform={markdownUrlTransform}
      BlockComponent={MessageBlock}
      parseMarkdownIntoBlocksFn={isGrowing ? splitGrowingText : splitMarkdownBlocks}
      parseIncompleteMarkdown={false}
      controls={false}
    >
      {text}
    </Streamdown>
  )
}

/**
 * Defined outside the component, so that its identity stays the same between renders.
 */
function splitGrowingText(text: string): string[] {
  const blocks = splitMarkdownBlocks(text)
  // New text arrives at the end, so only the last block is completed. Of three blocks, those at
  // index 0 and 1 pass unchanged.
  return blocks.map((block, index) => (index === blocks.length - 1 ? completeGrowingBlock(block) : block))
}
