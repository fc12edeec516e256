/*
 * Runs an MCP app in a sandboxed frame inside a visual card, and falls back to the HTML source
 * when there is no sandbox endpoint or the preview has failed. `McpAppFrame` makes that choice and
 * restarts the app through the key of `RunningApp`. `RunningApp` mounts the app after its frame is
 * in the page, then reacts to what the app reports: readiness, height and failure. The bridge that
 * mounting returns carries later changes of the host context, such as a new theme, to the running
 * app.
 */
import type { AppBridge, McpUiHostContext } from '@modelcontextprotocol/ext-apps/app-bridge'
import { Blocks, CodeXml } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { McpAppDescriptor } from '../../contracts/records/extensions/mcpApp.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { useResolvedTheme } from '../../frame/provider/resolvedTheme.ts'
import { i18n } from '../../frame/text/i18n.ts'
import { useTextMemo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { openAwaitedUrl } from '../../runtime/values/links.ts'
import { sendOrOffer } from '../../thread-pane/compose/sendWithoutDraft.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { CopyButton } from '../markdown/CopyButton.tsx'
import { HtmlVisualSourceCard } from './HtmlVisualSourceCard.tsx'
import type { McpAppMountOptions } from './sandbox/mountMcpApp.ts'
import { useSandboxEndpoint } from './sandbox/useSandboxEndpoint.ts'
import { useFailedPreview } from './useFailedPreview.ts'
import { VisualCard, VisualSource, VisualStatus } from './VisualCard.tsx'

type Props = {
  app: McpAppDescriptor
  threadId: string
  html: string
  title: string
  input: Record<string, unknown>
  result: unknown
}

/**
 * The key holds the endpoint and the hide count, so a change of either discards the frame and its
 * state, and mounts a new one.
 */
export function McpAppFrame(props: Props) {
  const endpoint = useSandboxEndpoint()
  const timesLeft = useTimesLeft()
  const [hasFailed, noteFailure] = useFailedPreview(`${endpoint}`, props.threadId)
  if (!endpoint || hasFailed)
    return (
      <HtmlVisualSourceCard html={props.html} title={props.title} status={t("The preview can't be shown.")} />
    )
  return (
    <RunningApp key={`${endpoint} ${timesLeft}`} {...props} endpoint={endpoint} onUnavailable={noteFailure} />
  )
}

/**
 * Counts how often the conversation was hidden, so that the app restarts each time. Otherwise, its frame
 * would stay in the page, and the app would go on running unseen.
 */
function useTimesLeft(): number {
  const [times, setTimes] = useState(0)
  // React runs this cleanup when it hides the tree but keeps its state, so the count survives and
  // the new key takes effect.
  useLayoutEffect(() => () => setTimes((before) => before + 1), [])
  return times
}

function RunningApp({
  app,
  threadId,
  html,
  title,
  input,
  result,
  endpoint,
  onUnavailable,
}: Props & { endpoint: string; onUnavailable: () => void }) {
  const frame = useRef<HTMLIFrameElement>(null)
  const itemContext = useItemMarkdownContext()
  const [bridge, setBridge] = useState<AppBridge>()
  const [isReady, setReady] = useState(false)
  // Height in pixels until the app reports its own.
  const [height, setHeight] = useState(240)
  const [showsSource, setShowsSource] = useState(false)
  const context = useHostContext()
  // Compare the call as a string. When history is read again, the same call comes in new objects, and must
  // not restart the app.
  const call = useMemo(() => JSON.stringify({ app, input, result }), [app, input, result])

  // An effect event sees the latest props and context without being a dependency of the effect
  // that calls it. A new theme therefore doesn't remount the app, but goes through
  // `setHostContext` below.
  const mount = useEffectEvent(async (signal: AbortSignal) => {
    // Loaded on demand, so the mounting code is only fetched once an app is about to run.
    const { mountMcpApp } = await import('./sandbox/mountMcpApp.ts')
    const mounted = await mountMcpApp({
      frame: frame.current!,
      endpoint,
      threadId,
      app,
      input,
      result,
      context,
      signal,
      host: hostServices(threadId),
      onReady: () => setReady(true),
      onHeight(reported) {
        // The surrounding item is told as well, because its content has just changed height.
        setHeight(reported)
        itemContext?.onContentHeightChange?.()
      },
      // Aborting can itself end in a failure. Failures after the abort are ignored, or a restart
      // would mark the preview as failed.
      onUnavailable: () => signal.aborted || onUnavailable(),
    })
    setBridge(mounted)
  })
  const handleFailure = useEffectEvent(onUnavailable)
  // Runs again for a different call or thread. The cleanup aborts the old mount before the next
  // one starts, and clears readiness so that the loading status returns and context updates pause.
  useEffect(() => {
    const mounted = new AbortController()
    mount(mounted.signal).catch(() => mounted.signal.aborted || handleFailure())
    return () => {
      mounted.abort()
      setReady(false)
    }
  }, [call, threadId])
  // Readiness and the bridge arrive separately and in no fixed order. Both are dependencies, so
  // the context is sent as soon as the second one is there, and again on each change.
  useEffect(() => {
    if (isReady) bridge?.setHostContext(context)
  }, [bridge, isReady, context])

  const actions = (
    <>
      <IconButton
        size="sm"
        label={t('Show source')}
        isActive={showsSource}
        onPress={() => setShowsSource(!showsSource)}
      >
        <CodeXml className="size-3.5" />
      </IconButton>
      <CopyButton text={html} label={t('Copy source')} />
    </>
  )
  // The frame has `call` as its key, so a different call gets a fresh frame instead of one with
  // the old app's document. Its sandbox allows scripts but not the same origin, so the app can't
  // reach into this page and has to talk to it through messages.
  return (
    <VisualCard data-quorvane-mcp-app="true" icon={Blocks} title={title} actions={actions}>
      {!isReady && <VisualStatus>{t('Loading preview…')}</VisualStatus>}
      <iframe
        key={call}
        ref={frame}
        title={title}
        sandbox="allow-scripts"
        referrerPolicy="no-referrer"
        className="block w-full"
        style={{ height }}
      />
      {showsSource && <VisualSource text={html} lang="html" />}
    </VisualCard>
  )
}

/**
 * The context effect in `RunningApp` compares this object by identity. Building it anew on each
 * render would send it to the app each time.
 */
function useHostContext(): McpUiHostContext {
  const theme = useResolvedTheme()
  return useTextMemo(
    () => ({
      theme,
      locale: i18n.locale,
      timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      displayMode: 'inline',
      availableDisplayModes: ['inline'],
      containerDimensions: { maxHeight: 1200 },
    }),
    [theme],
  )
}

/**
 * Binds the thread to the callbacks, so a message from the app goes to the thread it was mounted
 * for.
 */
function hostServices(threadId: string): McpAppMountOptions['host'] {
  return {
    appVersion: readBridge()?.appVersion ?? '',
    controlMcpApp: (control) => callHost('controlMcpApp', control),
    openLink: (url) => openAwaitedUrl(url, 'openExternal'),
    sendMessage: (text) => sendOrOffer(threadId, text),
  }
}
