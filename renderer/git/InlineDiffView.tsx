import { DiffModeEnum, DiffView, type DiffFile } from '@git-diff-view/react'
import { useEffect, useMemo, useState } from 'react'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import { FallbackBoundary } from '../frame/controls/FallbackBoundary.tsx'
import { PathLabel } from '../frame/controls/PathLabel.tsx'
import { t } from '../frame/text/t.ts'
import { toProjectRelativeLabel } from '../timeline/chatPaths.ts'
import { CommandOutputViewport, OUTPUT_BOUNDS } from '../timeline/CommandOutputViewport.tsx'
import { useItemMarkdownContext } from '../timeline/ItemMarkdownContext.ts'
import type { DiffBuildItem } from './diff/buildDiffFile.ts'
import { buildDiffFiles, createDiffFile, useDiffTheme } from './diff/diffBuildClient.ts'
import { splitDiffText, splitOverlappingHunks } from './diff/splitDiffText.ts'
import { wordDiffView } from './diff/wordDiffView.ts'
import './diff/diffView.css'

const MAX_LENGTH = 100_000

type Props = {
  diffText: string
  filePath: string
  oldText?: string
  newText?: string
  /** Shows the whole diff with long lines wrapped, because the user is asked to approve it. */
  isToAllow?: boolean
}
type BuiltFile = { key: string; path: string; model: DiffFile }

/** The diff of a conversation item. If the diff can't be parsed, its plain text is shown. */
export function InlineDiffView({ diffText, filePath, oldText, newText, isToAllow = false }: Props) {
  const theme = useDiffTheme()
  const location = useItemMarkdownContext()?.projectLocation
  const request = useMemo(
    () =>
      diffText.length > MAX_LENGTH
        ? undefined
        : { theme, items: buildItems({ diffText, filePath, oldText, newText }) },
    [diffText, filePath, oldText, newText, theme],
  )
  const [built, setBuilt] = useState<{ request: object; files: BuiltFile[] }>()

  useEffect(() => {
    if (!request) return undefined
    let isWanted = true
    void buildDiffFiles(request.items, request.theme)
      .then((results) =>
        results.flatMap(({ key, data, bundle }) =>
          bundle ? [{ key, path: key.slice(key.indexOf(':') + 1), model: createDiffFile(data, bundle) }] : [],
        ),
      )
      .catch(() => [])
      .then((files) => isWanted && setBuilt({ request, files }))
    return () => void (isWanted = false)
  }, [request])

  const plain = <CommandOutputViewport text={diffText} language="diff" isUnbounded={isToAllow} />
  if (!request) return plain
  if (built?.request !== request) return <p className="py-1 text-xs text-muted">{t('Preparing the diff…')}</p>
  if (built.files.length < request.items.length) return plain
  const hasSeveralPaths = new Set(built.files.map(({ path }) => path)).size > 1
  return (
    <FallbackBoundary fallback={plain} resetKey={request}>
      <div
        ref={wordDiffView}
        tabIndex={isToAllow ? undefined : 0}
        className={`${isToAllow ? '' : `${OUTPUT_BOUNDS} quorvane-inline-diff`} divide-y divide-border rounded-md border border-border bg-content -outline-offset-2`}
      >
        {built.files.map(({ key, path, model }) => (
          <div key={key}>
            {hasSeveralPaths && (
              <PathLabel
                path={withinProject(path, location)}
                className="bg-content-fill px-3 py-1 font-mono text-xs"
              />
            )}
            <DiffView
              diffFile={model}
              diffViewMode={DiffModeEnum.Unified}
              diffViewTheme={theme}
              diffViewFontSize={12}
              diffViewHighlight
              diffViewWrap={isToAllow}
            />
          </div>
        ))}
      </div>
    </FallbackBoundary>
  )
}

/**
 * Returns the path within the project. Agents use absolute paths, but `path` comes from a diff's header,
 * where the leading slash is missing.
 */
function withinProject(path: string, location: ProjectLocation | undefined): string {
  const whole = `/${path}`
  const label = location ? toProjectRelativeLabel(whole, location) : whole
  return label === whole ? path : label
}

function buildItems({ diffText, filePath, oldText, newText }: Omit<Props, 'isToAllow'>): DiffBuildItem[] {
  const pieces = splitDiffText(diffText, filePath).flatMap(splitOverlappingHunks)
  const hasContents = pieces.length === 1 && oldText !== undefined && newText !== undefined
  return pieces.map(({ displayPath, ...piece }, index) => ({
    ...piece,
    key: `${index}:${displayPath}`,
    fileLang: displayPath.slice(displayPath.lastIndexOf('.') + 1),
    ...(hasContents && { oldContent: oldText, newContent: newText }),
  }))
}
