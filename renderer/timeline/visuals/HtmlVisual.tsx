/*
 * Runs a complete HTML page in a sandboxed frame inside a card, and shows its source while it is
 * being written or if it can't run. `HtmlVisual` chooses between the two, `HtmlVisualCard` holds
 * the toggles, and `HtmlVisualFrame` mounts the page. The frame reports a height once the page
 * runs. If it reports a failure instead, the inline page is replaced by its source, whereas full
 * screen just closes.
 */
import { AppWindow } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../frame/text/t.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { CopyButton } from '../markdown/CopyButton.tsx'
import { FullScreenVisual } from './FullScreenVisual.tsx'
import { HtmlVisualSourceCard } from './HtmlVisualSourceCard.tsx'
import { fitsHtmlVisualSource, MIN_VISUAL_HEIGHT, readHtmlVisualTheme } from './sandbox/htmlVisualDocument.ts'
import { mountHtmlVisual } from './sandbox/mountHtmlVisual.ts'
import { useSandboxEndpoint } from './sandbox/useSandboxEndpoint.ts'
import { useFailedPreview } from './useFailedPreview.ts'
import {
  ExpandButton,
  SourceToggle,
  VisualCard,
  VisualSource,
  VisualStatus,
  type VisualProps,
} from './VisualCard.tsx'
import { openLinkOfFrame } from '../../browser/openWrittenLink.ts'

export function HtmlVisual(props: VisualProps) {
  const { source: html, title, complete, isStreaming } = props
  const endpoint = useSandboxEndpoint()
  // The failure belongs to this pair of endpoint and source, so a changed page or endpoint gets a
  // new attempt.
  const [hasFailed, noteFailure] = useFailedPreview(`${endpoint} ${html}`, useItemMarkdownContext()?.threadId)
  // This comes before the refusals, so an unfinished page is never reported as too large or too
  // new.
  if (isStreaming || !complete)
    return <HtmlVisualSourceCard html={html} title={title} complete={complete} isStreaming={isStreaming} />
  const status = refusalOf(props)
  if (status || !endpoint || hasFailed) {
    return (
      <HtmlVisualSourceCard html={html} title={title} status={status ?? t("The preview can't be shown.")} />
    )
  }
  // The key is the same pair as for the failure. When it changes, the card is mounted anew, which
  // resets its source and full screen states.
  return (
    <HtmlVisualCard
      key={`${endpoint} ${html}`}
      html={html}
      title={title || t('Preview')}
      endpoint={endpoint}
      runsInline={!props.limited}
      onUnavailable={noteFailure}
    />
  )
}

function refusalOf({ version, source }: VisualProps): string | undefined {
  // The version is checked first, so a page with another version gets this message even if it is
  // also too large.
  if (version !== 1) return t('This preview needs a newer version of Quorvane.')
  return fitsHtmlVisualSource(source) ? undefined : t('The preview is too large to show.')
}

type LiveProps = { html: string; title: string; endpoint: string; onUnavailable: () => void }

/** Without `runsInline`, the page only runs in full screen. */
function HtmlVisualCard({ runsInline, ...props }: LiveProps & { runsInline: boolean }) {
  const { html, title } = props
  const [showsSource, setShowsSource] = useState(false)
  const [isExpanded, setExpanded] = useState(false)
  const collapse = () => setExpanded(false)
  const actions = (
    <>
      {runsInline && <SourceToggle showsSource={showsSource} onChange={setShowsSource} />}
      <CopyButton text={html} label={t('Copy source')} />
      <ExpandButton onPress={() => setExpanded(true)} />
    </>
  )
  // Full screen mounts a second frame, so the page starts anew there while the inline one keeps
  // its state. Its `onUnavailable` comes after the spread props and replaces theirs, so a failure
  // there doesn't mark the page as failed.
  return (
    <VisualCard data-quorvane-html-visual="true" icon={AppWindow} title={title} actions={actions}>
      {!runsInline && (
        <VisualStatus>{t('This preview is limited. Open it in full screen to use it.')}</VisualStatus>
      )}
      {runsInline && !showsSource ? <HtmlVisualFrame {...props} /> : <VisualSource text={html} lang="html" />}
      {isExpanded && (
        <FullScreenVisual title={title} onClose={collapse}>
          <HtmlVisualFrame {...props} fill onUnavailable={collapse} />
        </FullScreenVisual>
      )}
    </VisualCard>
  )
}

function HtmlVisualFrame({
  html,
  title,
  endpoint,
  fill = false,
  onUnavailable,
}: LiveProps & { fill?: boolean }) {
  const frame = useRef<HTMLIFrameElement>(null)
  const context = useItemMarkdownContext()
  // Undefined until the page has reported its height, which also means that the page runs.
  const [height, setHeight] = useState<number>()
  // Effect events call the latest callbacks without being dependencies of the effect. Otherwise, a
  // parent that passes a new function on each render would restart the page.
  const handleUnavailable = useEffectEvent(onUnavailable)
  const handleHeight = useEffectEvent((reported: number) => {
    setHeight(reported)
    // The list must learn that the row has changed its height. In full screen, the frame fills the
    // dialog and doesn't affect the row.
    if (!fill) context?.onContentHeightChange?.()
  })

  // Only another endpoint or source mounts the page again. Everything else has to reach the
  // running page in other ways.
  useEffect(() => {
    const mounted = new AbortController()
    const visual = mountHtmlVisual({
      frame: frame.current!,
      endpoint,
      html,
      theme: readHtmlVisualTheme(),
      signal: mounted.signal,
      openLink: openLinkOfFrame,
      onHeight: (reported) => handleHeight(reported),
      onUnavailable: () => handleUnavailable(),
    })
    // A change of theme is sent to the running page, which keeps its state that way. The observer
    // watches just those attributes of the root element that are listed here.
    const themeWatch = new MutationObserver(() => visual.setTheme(readHtmlVisualTheme()))
    themeWatch.observe(document.documentElement, {
      attributeFilter: ['class', 'style', 'data-theme', 'data-theme-preset'],
    })
    return () => {
      themeWatch.disconnect()
      // Aborting the signal tells `mountHtmlVisual` that this frame is no longer in use.
      mounted.abort()
    }
  }, [endpoint, html])

  // The iframe has to be in the DOM from the start, because the page can only report its height by
  // running. Until then it is transparent and inert, and has the minimum height when inline.
  const isReady = height !== undefined
  return (
    <div className={`relative ${fill ? 'min-h-0 flex-1' : ''}`}>
      {!isReady && (
        <div className="absolute">
          <VisualStatus>{t('Loading preview…')}</VisualStatus>
        </div>
      )}
      <iframe
        ref={frame}
        title={title}
        sandbox="allow-scripts"
        referrerPolicy="no-referrer"
        inert={!isReady}
        className={`block w-full transition-opacity duration-150 ${isReady ? '' : 'opacity-0'}`}
        style={{ height: fill ? '100%' : (height ?? MIN_VISUAL_HEIGHT) }}
      />
    </div>
  )
}
