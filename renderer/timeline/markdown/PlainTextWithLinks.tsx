/*
 * Cuts a text into plain, path and address segments and renders them in their order. Each chip
 * gets the segment's own text as its children, so the sentence still reads as written.
 */
import { Fragment } from 'react'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import { mentionedFilesLocation, useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { PathRefChip } from './chips/PathRefChip.tsx'
import { LinkChip } from './LinkChip.tsx'
import { splitLongWords } from './text/plainText.ts'
import { segmentPlainText } from './text/segmentPlainText.ts'

/** Shows a text as it was written, with links for its addresses and files. */
export function PlainTextWithLinks({ text }: { text: string }) {
  const location = mentionedFilesLocation(useItemMarkdownContext() ?? {})
  // Without a location, the folder stays undefined and the text is split without knowing one.
  const folder = location && projectLocationPath(location)
  return segmentPlainText(text, folder).map((segment, index) => {
    // Segments have no id, and two of them may have equal text, so their index is the key.
    if (segment.kind === 'text') return <Fragment key={index}>{splitLongWords(segment.text)}</Fragment>
    if (segment.kind === 'path') {
      return (
        <PathRefChip
          key={index}
          reference={segment.reference}
          written={segment.text}
          isLineBehind={segment.isLineBehind}
        >
          {segment.text}
        </PathRefChip>
      )
    }
    return (
      <LinkChip key={index} href={segment.href}>
        {segment.text}
      </LinkChip>
    )
  })
}
