/*
 * Draws one parsed line of a plan according to its kind. It uses spans throughout and keeps no
 * state, so the caller decides what a press on the line does.
 */
import { InlineMarkdown } from '../../../timeline/markdown/InlineMarkdown.tsx'
import type { PlanBlock } from './parsePlanMarkdownBlocks.ts'

/** Links are shown as they are written, because a press on a line selects it. */
export function PlanLineView({ block }: { block: PlanBlock }) {
  switch (block.kind) {
    case 'blank':
      return <span className="block h-lh" />
    case 'rule':
      return <span role="separator" className="my-[0.5lh] block border-t border-border" />
    case 'heading':
      // Level 1 gets `text-xl` and level 2 `text-lg`; deeper levels find no entry and keep the
      // normal size.
      return (
        <span className={`block font-semibold ${['text-xl', 'text-lg'][block.level - 1] ?? ''}`}>
          <InlineMarkdown text={block.text} />
        </span>
      )
    case 'list':
      return (
        <span className="flex gap-2" style={{ paddingLeft: `${block.indent * 1.25}rem` }}>
          <span className="shrink-0 tabular-nums opacity-75">{block.marker}</span>
          <span className="min-w-0">
            <InlineMarkdown text={block.text} />
          </span>
        </span>
      )
    case 'quote':
      return (
        <span className="block min-h-lh border-l-2 border-border pl-3 text-muted">
          <InlineMarkdown text={block.text} />
        </span>
      )
    case 'fence':
      return <span className="font-mono text-xs text-muted">{block.text}</span>
    case 'code':
      // The space keeps an empty line of code from collapsing, so it stays visible and can be
      // pressed.
      return <span className="font-mono text-sm whitespace-pre-wrap">{block.text || ' '}</span>
    case 'text':
      return <InlineMarkdown text={block.text} />
  }
}
