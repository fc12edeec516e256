import { DiffFile, highlighter } from '@git-diff-view/core'
import { showTurning } from '../../frame/text/showHidden.ts'

export type DiffTheme = 'light' | 'dark'

/** One file. An added one has the old name "/dev/null", a deleted one that new name. */
export type DiffBuildItem = {
  key: string
  oldName: string
  newName: string
  fileLang: string
  oldContent?: string
  newContent?: string
  diff: string
}

export type DiffBuildResult = {
  key: string
  data: { newFile: { fileName: string; fileLang: string; content: string | null }; hunks: string[] }
  /** Null for a blank diff, and for one that couldn't be built. */
  bundle: ReturnType<DiffFile['_getFullBundle']> | null
}

export type DiffBuildRequest = {
  id: number
  items: DiffBuildItem[]
  theme?: DiffTheme
  fastTemplates?: boolean
}
export type DiffBuildReply = { id: number; results: DiffBuildResult[] }

/** Parses, highlights and lays out one diff, and leaves plain data that can go from thread to thread. */
export function buildDiffFile(item: DiffBuildItem, theme: DiffTheme): DiffBuildResult {
  const { key, oldName, newName, fileLang } = item
  const [oldContent, newContent] = [item.oldContent, item.newContent].map((text) =>
    text === undefined ? null : showTurning(text),
  ) as [string | null, string | null]
  const diff = showTurning(item.diff)
  const data = { newFile: { fileName: newName, fileLang, content: newContent }, hunks: [diff] }
  if (!/\S/.test(diff)) return { key, data, bundle: null }
  try {
    const file = DiffFile.createInstance({
      oldFile: { fileName: oldName, fileLang, content: oldContent },
      ...data,
    })
    file.initTheme(theme)
    file.initRaw()
    file.initSyntax({ registerHighlighter: highlighter })
    file.buildSplitDiffLines()
    file.buildUnifiedDiffLines()
    // A malformed diff throws nothing: it comes out without lines.
    const bundle = file.unifiedLineLength > 0 ? file._getFullBundle() : null
    file.clear()
    return { key, data, bundle }
  } catch {
    return { key, data, bundle: null }
  }
}
