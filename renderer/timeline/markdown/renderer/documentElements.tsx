import type { Element, ElementContent } from 'hast'
import type { ComponentProps, CSSProperties, MouseEvent } from 'react'
import { defaultComponents, type Components, type ExtraProps } from 'streamdown'
import { t } from '../../../frame/text/t.ts'
import { parseSelectorPayload, SELECTOR_FENCE_LANGUAGE } from '../../../frame/util/selectorBlocks.ts'
import { CodeFrame } from '../CodeFrame.tsx'

export type ElementProps<Tag extends keyof React.JSX.IntrinsicElements> = ComponentProps<Tag> & ExtraProps

/**
 * The elements of messages and file previews. Plain elements replace the renderer's own, and `markdown.css`
 * styles them.
 */
export const DOCUMENT_ELEMENTS = {
  ...Object.fromEntries(Object.keys(defaultComponents).map((tag) => [tag, tag])),
  pre: CodeCopyFrame,
  table: ScrollingTable,
  th: TableCell,
  td: TableCell,
  input: TaskMark,
} as Components

export function textOfNode(node: ElementContent | undefined): string {
  if (node?.type === 'element') {
    return node.tagName === 'img' ? String(node.properties.alt ?? '') : node.children.map(textOfNode).join('')
  }
  return node?.type === 'text' ? node.value : ''
}

/**
 * A link to a footnote, or from a footnote back to the text. It only looks for its target in its own message,
 * because other messages use the same ids. It must not change the page's address.
 */
export function FragmentLink({ node: _node, children, ...props }: ElementProps<'a'>) {
  function handleClick(event: MouseEvent): void {
    event.preventDefault()
    const id = CSS.escape(props.href!.slice(1))
    const target = event.currentTarget
      .closest('.quorvane-prose')
      ?.querySelector(`#${id}, #user-content-${id}`)
    target?.scrollIntoView({ block: 'nearest' })
  }
  return (
    <a {...props} onClick={handleClick}>
      {children}
    </a>
  )
}

function CodeCopyFrame({ node }: ElementProps<'pre'>) {
  const text = textOfNode(node).replace(/\r?\n$/, '')
  const lang = languageOf(node)
  if (lang === SELECTOR_FENCE_LANGUAGE && parseSelectorPayload(text)) return null
  return <CodeFrame text={text} lang={lang} />
}

function languageOf(pre: Element | undefined): string {
  const code = pre?.children.find((child) => child.type === 'element')
  return /(?:^|,)lang(?:uage)?-([^,]+)/.exec(String(code?.properties.className))?.[1]!.toLowerCase() ?? ''
}

function ScrollingTable({ dir, children }: ElementProps<'table'>) {
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- keys must be able to scroll it
    <div className="quorvane-table-frame" tabIndex={0}>
      <table dir={dir}>{children}</table>
    </div>
  )
}

/**
 * Sets a minimum width by the length of the text. Otherwise, a sentence beside a long path would get a column
 * as wide as its longest word.
 */
function TableCell({ node, ...props }: ElementProps<'th' | 'td'>) {
  const Cell = node?.tagName === 'th' ? 'th' : 'td'
  const style = { ...props.style, '--text-length': textOfNode(node).length } as CSSProperties
  return <Cell {...props} style={style} />
}

/**
 * The checkbox of a task. There are no other inputs, because an `<input>` in a text is shown as it was
 * written.
 */
function TaskMark({ checked }: ElementProps<'input'>) {
  return (
    <span
      role="img"
      aria-label={checked ? t('Done') : t('To do')}
      className="quorvane-task-mark"
      data-checked={checked || undefined}
    />
  )
}
