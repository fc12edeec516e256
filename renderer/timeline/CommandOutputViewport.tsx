import { CodeBlock } from './markdown/CodeBlock.tsx'

/** Long output scrolls inside its block, so that it doesn't stretch the conversation. */
export const OUTPUT_BOUNDS = 'max-h-[min(24rem,50vh)] overflow-auto'

const TEXT = 'font-mono text-xs leading-normal wrap-anywhere whitespace-pre-wrap'

type Props = {
  text: string
  language?: string
  /** Takes the full height of its text, for use inside another scroll area. */
  isUnbounded?: boolean
}

export function CommandOutputViewport({ text, language = 'plain', isUnbounded }: Props) {
  return (
    <div
      tabIndex={isUnbounded ? undefined : 0}
      className={`${isUnbounded ? '' : OUTPUT_BOUNDS} quorvane-output-surface px-3 py-2 [scrollbar-gutter:stable] -outline-offset-2`}
    >
      {language === 'plain' ? (
        <pre className={TEXT}>{text}</pre>
      ) : (
        <CodeBlock
          text={text.replace(/\r?\n$/, '')}
          lang={language}
          className={`${TEXT} [&_pre]:whitespace-pre-wrap`}
        />
      )}
    </div>
  )
}
