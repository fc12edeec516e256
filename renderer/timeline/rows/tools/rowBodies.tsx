/*
 * Renders what an open row shows below its line. RowBodyView picks the view by the body's kind,
 * and ToolDetailSections lists labelled texts. A diff is first shown as its plain text until the
 * deferred view is ready. A file body carries just a path, so its content is read through the host
 * when the body is rendered, and a read that isn't ready becomes a one-line status. The project's
 * location comes from the Markdown context of the item, not from props.
 */
import { Suspense, type ReactNode } from 'react'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { DeferredInlineDiffView } from '../../../shell/deferred/deferredFeatures.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { useRetryOnceReached } from '../../../frame/util/useRetryOnceReached.ts'
import { isAbsolutePath } from '../../../frame/util/paths.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { joinLocationPath } from '../../../state/files/editorPaths.ts'
import { CommandOutputViewport, OUTPUT_BOUNDS } from '../../CommandOutputViewport.tsx'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { MarkdownOrPlainText } from '../../markdown/MarkdownOrPlainText.tsx'
import { LINE } from '../RowLine.tsx'
import { languageOfPath } from './readableValue.ts'
import type { DiffBody, RowBody, ToolDetailSection } from './rowModels.ts'

export function RowBodyView({ body }: { body: RowBody }) {
  if (body.kind === 'diff') return <DiffTextBlock {...body} />
  if (body.kind === 'file') return <ProjectFileBody path={body.path} />
  // The two returns above narrow `body` to the text kind. A new kind of body needs its own branch
  // before this line.
  return <CommandOutputViewport text={body.text} language={body.language} />
}

export function ToolDetailSections({
  sections,
  leading,
}: {
  sections: ToolDetailSection[]
  leading?: ReactNode
}) {
  // Drops sections with nothing but whitespace. The row models hand over both arguments and result
  // even if one is empty, so a tool without arguments would otherwise show a bare label.
  const shown = sections.filter(({ text }) => /\S/.test(text))
  if (shown.length === 0 && !leading) return null
  return (
    <div className="flex flex-col gap-2">
      {leading}
      {shown.map(({ label, text, renderAsMarkdown }) => (
        <div key={label}>
          <div className="mb-1 text-xs text-muted">{label}</div>
          {renderAsMarkdown ? (
            <div
              tabIndex={0}
              className={`${OUTPUT_BOUNDS} quorvane-output-surface px-3 py-2 [scrollbar-gutter:stable]`}
            >
              <MarkdownOrPlainText text={text} />
            </div>
          ) : (
            <CommandOutputViewport text={text} />
          )}
        </div>
      ))}
    </div>
  )
}

export function DiffTextBlock({ diffText, filePath, oldText, newText }: Omit<DiffBody, 'kind'>) {
  return (
    <Suspense fallback={<CommandOutputViewport text={diffText} />}>
      <DeferredInlineDiffView diffText={diffText} filePath={filePath} oldText={oldText} newText={newText} />
    </Suspense>
  )
}

export function DeferredDetailPlaceholder({ failed, retry }: { failed: boolean; retry?: () => void }) {
  useRetryOnceReached(failed, retry)
  // A status region is announced by screen readers without moving the focus, so the change from
  // loading to failed is noticed.
  return (
    <div role="status" className={LINE}>
      {failed ? t("The details couldn't be loaded.") : t('Loading details…')}
      {failed && (
        <Button size="sm" variant="tertiary" onPress={retry}>
          {t('Try again')}
        </Button>
      )}
    </div>
  )
}

/**
 * The keys are also the states of LazyFileReadState and what isKnownState accepts at run time, so
 * a status added here is handled in all three places.
 */
const FILE_STATES = {
  idle: msg("The file couldn't be read."),
  loading: msg('Loading file…'),
  missing: msg('The file no longer exists.'),
  binary: msg("Binary files can't be shown."),
  too_large: msg('The file is too large to show.'),
  unsupported: msg("This kind of file can't be shown."),
  error: msg("The file couldn't be read."),
}

type LazyFileReadState =
  | { state: 'ready'; content: string }
  | { state: keyof typeof FILE_STATES; reason?: string }

/**
 * Object.hasOwn ignores inherited names. With `in`, a status such as `toString` would pass, and
 * its lookup wouldn't give a message.
 */
const isKnownState = (state: string): state is keyof typeof FILE_STATES => Object.hasOwn(FILE_STATES, state)

function ProjectFileBody({ path }: { path: string }) {
  const read = useLazyFileRead(path, useItemMarkdownContext()?.projectLocation)
  if (read.state === 'ready')
    return <CommandOutputViewport text={read.content} language={languageOfPath(path)} />
  // An empty reason also falls back to the general message of the state, because `||` is used.
  return (
    <div role="status" className={LINE}>
      {read.reason || t(FILE_STATES[read.state])}
    </div>
  )
}

function useLazyFileRead(path: string, projectLocation: ProjectLocation | undefined): LazyFileReadState {
  // Without a project location the key is undefined. The loader asserts the location with `!`, so
  // it relies on not being run in that case.
  const { value, error } = useLoaded(
    projectLocation && [projectLocation, path],
    async (): Promise<LazyFileReadState> => {
      const absolutePath = isAbsolutePath(path) ? path : joinLocationPath(projectLocation!, path)
      const file = await callHost('readAbsoluteFile', { projectLocation: projectLocation!, absolutePath })
      // A ready file without content counts as empty, not as failed.
      if (file.status === 'ready') return { state: 'ready', content: file.content ?? '' }
      // A status that FILE_STATES doesn't list becomes `error`, so the lookup of the message can't
      // come out undefined.
      return { state: isKnownState(file.status) ? file.status : 'error' }
    },
  )
  if (error !== undefined) return { state: 'error', reason: translateErrorMessage(error) }
  // Without a location no read can start, so the state is `idle`, which shows an error text
  // instead of an endless `Loading file…`.
  return value ?? { state: projectLocation ? 'loading' : 'idle' }
}
