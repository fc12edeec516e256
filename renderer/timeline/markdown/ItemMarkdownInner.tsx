import { useMemo } from 'react'
import { Streamdown } from 'streamdown'
import type { PluggableList } from 'unified'
import { projectLocationPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import { useTextMemo } from '../../frame/text/memo.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
import { matchProjectPathRef } from '../../files/projectPathRef.ts'
import { toProjectRelativePath } from '../../thread-pane/pane/chatPaths.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { rewriteMarkdownMediaLinks } from '../media/localMediaUrls.ts'
import { markdownUrlTransform, MESSAGE_HTML_PLUGINS } from './renderer/htmlPlugins.ts'
import { MARKDOWN_ELEMENT_OVERRIDES } from './renderer/messageElements.tsx'
import { splitMarkdownBlocks } from './renderer/splitMarkdownBlocks.ts'
import { linkifyPathRefs, MESSAGE_SYNTAX, type PathRefParser } from './renderer/syntaxPlugins.ts'
import { completeGrowingBlock } from './text/completeGrowingBlock.ts'
import { isPlainParagraphText } from './text/plainText.ts'
import { repairDoubleBacktickFences, repairTableRows } from './text/repairs.ts'

const PROSE = 'quorvane-prose xv-chat-markdown'

/** Loads the parser and the typesetter: show texts through `MarkdownOrPlainText`. */
export function ItemMarkdownInner({
  text: written,
  isGrowing = false,
}: {
  text: string
  isGrowing?: boolean
}) {
  const context = useItemMarkdownContext() ?? {}
  const {
    formatTranscriptMarkdown,
    projectLocation,
    projectRootNames,
    markdownImageRoots: extraRoots,
  } = context
  const location = context.mediaLocation ?? projectLocation
  const projectRoot = context.markdownImageRoot ?? (location && projectLocationPath(location))

  // The renderer remembers what it drew for a text.
  const locale = useActiveLocale()
  const { text, isPlain } = useTextMemo(() => {
    const formatted = formatTranscriptMarkdown?.(written) ?? written
    if (isPlainParagraphText(formatted)) return { text: formatted.trimEnd(), isPlain: true }
    const repaired = repairTableRows(repairDoubleBacktickFences(formatted))
    return { text: rewriteMarkdownMediaLinks(repaired, { projectRoot, extraRoots }), isPlain: false }
  }, [written, formatTranscriptMarkdown, projectRoot, extraRoots])
  const syntaxPlugins = useMemo(
    () => syntaxPluginsFor(projectLocation, projectRootNames),
    [projectLocation, projectRootNames],
  )

  if (isPlain) {
    return (
      <div className={PROSE}>
        <p>{text}</p>
      </div>
    )
  }
  return (
    <Streamdown
      key={locale}
      className={PROSE}
      remarkPlugins={syntaxPlugins}
      rehypePlugins={MESSAGE_HTML_PLUGINS}
      components={MARKDOWN_ELEMENT_OVERRIDES}
      urlTransform={markdownUrlTransform}
      parseMarkdownIntoBlocksFn={isGrowing ? splitGrowingText : splitMarkdownBlocks}
      parseIncompleteMarkdown={false}
      controls={false}
    >
      {text}
    </Streamdown>
  )
}

function splitGrowingText(text: string): string[] {
  const blocks = splitMarkdownBlocks(text)
  return blocks.map((block, index) => (index === blocks.length - 1 ? completeGrowingBlock(block) : block))
}

let last: { key: string; plugins: PluggableList } | undefined

/** The renderer builds a processor for each list, and draws everything anew with it: the rows of a thread share one. */
function syntaxPluginsFor(location?: ProjectLocation, rootNames?: ReadonlySet<string>): PluggableList {
  const key = JSON.stringify([location, rootNames && [...rootNames].toSorted()])
  if (last?.key === key) return last.plugins
  const parsePathRef: PathRefParser = (candidate) =>
    matchProjectPathRef(candidate, rootNames) ??
    (location && matchProjectPathRef(toProjectRelativePath(candidate, location), rootNames))
  const plugins: PluggableList = [...MESSAGE_SYNTAX, [linkifyPathRefs, { cacheKey: key, parsePathRef }]]
  last = { key, plugins }
  return plugins
}
